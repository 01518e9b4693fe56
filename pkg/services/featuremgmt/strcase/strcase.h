#pragma once

#include <string>
#include <string_view>

namespace lumeris::strcase {

/// Puts `delimiter` between the words of a name and writes them all in lower case, or all in upper case when
/// `screaming`: "explore2Dashboard" gives "explore_2_dashboard". Words end where the case changes, around digits, and
/// at a space, "_", "-" or ".". A character in `ignore` stays, and no word ends at the character after it.
std::string ToScreamingDelimited(std::string_view name, char delimiter, std::string_view ignore, bool screaming);

}  // namespace lumeris::strcase
