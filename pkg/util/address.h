#pragma once

#include <string_view>

#include "base/net/address.h"

namespace lumeris::util {

/// Splits "host", "host:port", ":port", "[::1]" or "[::1]:port", with the defaults for what is missing or empty.
Result<net::HostPort> SplitHostPortDefault(std::string_view input, std::string_view defaultHost,
                                           std::string_view defaultPort);

}  // namespace lumeris::util
