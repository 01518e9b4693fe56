#pragma once

#include <functional>
#include <span>
#include <string>

#include "base/http/handler.h"
#include "base/time/time.h"

namespace lumeris::os {
class File;
struct FileInfo;
}  // namespace lumeris::os

namespace lumeris::http {

/// Bytes of a known size that can be read at any place. It does not own them.
struct Content {
  static Content OfFile(const os::File& file, const os::FileInfo& info);
  static Content OfBytes(std::string name, Time modified, std::string_view bytes);

  std::string Name;  ///< Only its extension counts.
  Time Modified;     ///< Unknown when it is the zero time or the start of 1970.
  int64_t Size = 0;
  /// Returns how many bytes it put into the buffer; 0 at the end.
  std::function<Result<size_t>(std::span<char> buffer, int64_t offset)> ReadAt;
};

/// Answers the request with the content by the rules of RFC 9110: "Last-Modified", conditional requests (304, 412),
/// one or several byte ranges (206, 416), no body for HEAD. An "ETag" or "Content-Type" set beforehand is honoured;
/// otherwise the type comes from the name's extension, or else from the first bytes.
///
/// Content that can't be read to its size ends in 500, or in the abort signal once the status is written.
void ServeContent(ResponseWriter& writer, const Request& request, const Content& content);

}  // namespace lumeris::http
