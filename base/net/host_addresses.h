#pragma once

#include <optional>
#include <vector>

#include "base/net/address.h"

namespace lumeris::net {

/// The addresses under which other machines may reach this one: those of its running interfaces, without loopback and
/// link-local ones. The address from which it speaks to the rest of the world comes first, and IPv4 before IPv6.
Result<std::vector<IP>> HostAddresses();

/// Whether an address is one of those that every site may give out for itself, such as 10.0.0.1 or fd00::1.
bool IsPrivate(const IP& address);

/// The first private address of this machine, or the first that isn't private; absent when it has none.
Result<std::optional<IP>> PrivateHostAddress();
Result<std::optional<IP>> PublicHostAddress();

}  // namespace lumeris::net
