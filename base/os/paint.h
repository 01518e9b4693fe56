#pragma once

#include <string>
#include <string_view>

namespace lumeris::os {

enum class Color { Red, Green, Yellow, BrightBlue, WhiteBold };

/// The text for standard output, in that colour if it is a terminal that shows colours and NO_COLOR is not set.
std::string Paint(Color color, std::string_view text);

}  // namespace lumeris::os
