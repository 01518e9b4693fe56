#pragma once

#include <cstddef>
#include <string_view>

namespace lumeris::http {

/// How many bytes `DetectContentType` looks at.
inline constexpr size_t SniffLength = 512;

/// The content type of data that begins with these bytes, by the WHATWG MIME Sniffing standard.
/// Unknown data is "text/plain; charset=utf-8" or "application/octet-stream".
std::string_view DetectContentType(std::string_view start);

}  // namespace lumeris::http
