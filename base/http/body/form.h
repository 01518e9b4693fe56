#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/http/request.h"
#include "base/io/io.h"
#include "base/url/values.h"

namespace lumeris::http {

/// The largest URL-encoded body that is read, and the usual memory limit of a multipart form.
inline constexpr size_t MaxFormMemory = 10 << 20;

inline constexpr errors::Named ErrNotMultipart{"request Content-Type isn't multipart/form-data"};
inline constexpr errors::Named ErrFormTooLarge{"http: form is too large"};

class Spool;

/// An uploaded file. Its content lasts as long as a copy of this record, or a reader of it, does.
struct FormFile {
  std::string Name;      ///< Of the form field.
  std::string FileName;  ///< As the sender calls it, reduced to its last element.
  http::Header Header;
  uint64_t Size = 0;

  /// The content from its start; any number of times.
  std::unique_ptr<io::Reader> Open() const;

 private:
  friend class FormReader;

  std::shared_ptr<const Spool> spool;
  uint64_t offset = 0;
};

/// What a request submits.
struct Form {
  /// Under each name first the values from the body, then those from the query.
  url::Values Fields;
  std::vector<FormFile> Files;
  bool IsMultipart = false;

  /// The first file of the field, or null.
  const FormFile* File(std::string_view name) const;
};

/// Sets `request.Form` from the query and, for POST, PUT and PATCH, a URL-encoded body. Does nothing when it is set
/// already. After a failure the form holds what could be read.
Result<> ParseForm(Request& request);

/// Like `ParseForm`, for a multipart/form-data body. At most `maxMemory` bytes stay in memory: files beyond that are
/// spooled to a temporary file without a name, text fields beyond it are `ErrFormTooLarge`. Nothing limits the files'
/// size but the body's reader.
Result<> ParseMultipartForm(Request& request, size_t maxMemory = MaxFormMemory);

}  // namespace lumeris::http
