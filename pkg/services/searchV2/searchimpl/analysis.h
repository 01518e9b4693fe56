#pragma once

#include <string>
#include <string_view>
#include <vector>

/// What the texts of names and queries are made into before they are compared.
namespace lumeris::searchV2 {

/// The words by whose beginnings a name is found, in lower case. They end at white space and punctuation, and where
/// the class of the characters changes: "CPUUsage-95th" gives "cpu", "usage", "95" and "th".
std::vector<std::string> WordsOf(std::string_view text);

/// The form by which names are sorted, and compared with a query: in upper case, without spaces at both ends.
std::string FormatForNameSortField(std::string_view text);

}  // namespace lumeris::searchV2
