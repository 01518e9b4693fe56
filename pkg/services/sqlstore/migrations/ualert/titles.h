#pragma once

#include <string>
#include <string_view>

#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::ualert {

/// The title, cut between two characters so that it has at most `size` bytes with its end.
inline std::string TitleEndingIn(std::string_view title, std::string_view end, size_t size) {
  return text::Concat(text::FirstBytes(title, size - end.size()), end);
}

}  // namespace lumeris::ualert
