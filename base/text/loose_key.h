#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace lumeris::text {

/// What all spellings have in common that a directory may take for the same name: the compatibility decomposition in
/// one letter case, with single spaces, and without accents and invisible characters. At most `maxRunes` long.
///
/// The tables are those of the installed library, so servers may disagree about rare characters. Store no key for long.
std::string LooseKey(std::string_view text, size_t maxRunes);

}  // namespace lumeris::text
