#pragma once

#include <string>
#include <string_view>

namespace lumeris::dashdiffs {

/// A patch that makes one text the other: a single hunk around all that differs, "@@ -7,3 +7,4 @@" with places in
/// UTF-16 units, and the old and the new characters, escaped as in a URI.
std::string TextPatch(std::string_view before, std::string_view after);

}  // namespace lumeris::dashdiffs
