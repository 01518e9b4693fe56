#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/io/io.h"

namespace lumeris::http::multipart {

/// Writes a multipart/form-data body (RFC 7578): begin a part, `Write` its content, and so on, then `Close`.
class Writer final : public io::Writer {
 public:
  /// With a random boundary. `target` must outlive the writer.
  explicit Writer(io::Writer& target);

  /// Only before the first part, and only 1 to 70 of the characters that RFC 2046 allows.
  Result<> SetBoundary(std::string_view other);
  const std::string& Boundary() const { return boundary; }

  /// The "Content-Type" of the whole body.
  std::string FormDataContentType() const;

  Result<> BeginPart(const Header& header);
  Result<> BeginFile(std::string_view name, std::string_view fileName,
                     std::string_view contentType = "application/octet-stream");
  /// A whole text part.
  Result<> WriteField(std::string_view name, std::string_view value);

  /// Adds to the content of the part begun last.
  Result<> Write(std::string_view data) override;

  /// Writes the closing boundary. Further calls do nothing.
  Result<> Close();

 private:
  enum class State { Empty, InPart, Closed };

  std::string BoundaryLine(std::string_view ending) const;

  io::Writer& target;
  std::string boundary;
  State state = State::Empty;
};

}  // namespace lumeris::http::multipart
