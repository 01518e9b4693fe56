#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/net/address.h"
#include "base/net/network.h"

namespace lumeris::net {

/// All addresses of a host, the most promising first and at least one, from the hosts file and the name servers.
/// An IP address stands for itself. Fails like "lookup db: no such host", which is `ErrNoSuchHost`.
/// `nameServers`, a list such as "192.0.2.1:53,192.0.2.2:53", replaces the system's.
Result<std::vector<IP>> LookupIP(const Context& ctx, std::string_view host, std::string_view nameServers = "");

/// What the text of an address stands for on a network. An empty host becomes "0.0.0.0".
Result<std::vector<Address>> Resolve(const Context& ctx, Network network, std::string_view address);

}  // namespace lumeris::net
