#pragma once

#include <string_view>

#include "base/errors/result.h"

/// The patterns by which channel rules name their channels, such as "stream/influx/:rest". ":name" stands for one
/// segment and "*name", at the end, for all that follows; see tree.h.
namespace lumeris::pattern {

/// Looks at a pattern's characters and length. The failure's text is the reason.
Result<> Valid(std::string_view pattern);

}  // namespace lumeris::pattern
