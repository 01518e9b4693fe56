#pragma once

#include <string_view>

#include "base/net/address.h"

namespace lumeris::network {

/// The IP address in "10.0.0.1", "10.0.0.1:8080", "::1", "[::1]" or "[::1]:443". Host names are refused.
Result<net::IP> GetIPFromAddress(std::string_view input);

}  // namespace lumeris::network
