#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace lumeris::text {

/// What the spellings of a name have in common that a directory may take for one: the compatibility decomposition in
/// one letter case, with single spaces, and without accents and characters that nobody sees. At most `maxRunes` long.
///
/// The tables are those of the installed library, so servers may disagree about rare characters. Store no key for long.
std::string LooseKey(std::string_view text, size_t maxRunes);

}  // namespace lumeris::text
