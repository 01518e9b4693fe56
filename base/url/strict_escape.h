#pragma once

#include <string>
#include <string_view>

#include "base/text/strings.h"
#include "base/url/escape.h"

// For URLs that are signed, where both sides must arrive at the same bytes, and wherever "+" is not read as a space.

namespace lumeris::url {

/// Every byte but letters, digits and "-_.~" as an escape.
inline std::string StrictEscape(std::string_view plain) {
  return text::ReplaceAll(QueryEscape(plain), "+", "%20");
}

/// Like `StrictEscape`, but "/" stays.
inline std::string StrictEscapePath(std::string_view plain) {
  return text::ReplaceAll(StrictEscape(plain), "%2F", "/");
}

}  // namespace lumeris::url
