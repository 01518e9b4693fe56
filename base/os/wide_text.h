#pragma once

#include <string>
#include <string_view>

namespace lumeris::os {

// Windows takes and gives texts in UTF-16.
std::wstring ToWide(std::string_view text);
std::string FromWide(std::wstring_view text);

}  // namespace lumeris::os
