#pragma once

#include <string_view>

#include "base/url/url.h"

namespace lumeris::mssql {

/// Reads the address of a server, which is no URL: `host`, `host\instance` or `host:port`, each optionally followed by
/// ";" and further settings. All of it becomes the host of a URL with the scheme "sqlserver".
Result<url::URL> ParseURL(std::string_view text);

}  // namespace lumeris::mssql
