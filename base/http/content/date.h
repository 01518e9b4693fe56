#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/time/time.h"

namespace lumeris::http {

/// "Sun, 06 Nov 1994 08:49:37 GMT".
std::string FormatDate(const Time& time);

/// Reads that form and the two obsolete ones of RFC 9110, section 5.6.7.
std::optional<Time> ParseDate(std::string_view text);

}  // namespace lumeris::http
