#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/net/address.h"

namespace lumeris::net {

/// The addresses of a name, as `LookupIP` returns them, from the system's resolver or the given name servers.
Result<std::vector<IP>> AskForHost(const Context& ctx, std::string_view host, std::string_view nameServers);

}  // namespace lumeris::net
