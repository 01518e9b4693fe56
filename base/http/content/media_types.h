#pragma once

#include <string_view>

namespace lumeris::http {

/// The media type of files with this extension, given with its dot and in any letter case: "image/png" for ".png".
/// Empty for an unknown one. The table is built in, so that every machine stores and serves the same types.
std::string_view TypeByExtension(std::string_view extension);

}  // namespace lumeris::http
