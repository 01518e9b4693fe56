#pragma once

#include <string_view>

#include "base/url/url.h"

namespace lumeris::forwarding {

/// The address of `path` below `base`, which is a URL. The path is plain text, so nothing in it begins a query, and the
/// query goes along byte for byte.
Result<url::URL> TargetURL(std::string_view base, std::string_view path, std::string_view rawQuery);

}  // namespace lumeris::forwarding
