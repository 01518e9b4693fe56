#pragma once

#include <string>
#include <string_view>

#include "pellow/type_info.h"

namespace lumeris::pellow {

/// Adds a text that a server wrote in the code page of its collation. What the code page doesn't define becomes U+FFFD;
/// a text whose collation has no code page stays as it is.
void CharsetToUTF8(const Collation& collation, std::string_view bytes, std::string& out);

}  // namespace lumeris::pellow
