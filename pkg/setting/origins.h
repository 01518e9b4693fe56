#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/text/glob.h"

namespace lumeris::setting {

/// Compiles patterns of origins, such as "https://*.example.org". A "*" also matches dots and slashes.
Result<std::vector<text::Glob>> GetAllowedOriginGlobs(std::span<const std::string> patterns);

}  // namespace lumeris::setting
