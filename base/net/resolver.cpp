#include "base/net/resolver.h"

#include "base/net/host_lookup.h"
#include "base/net/shown_address.h"

namespace lumeris::net {

Result<std::vector<IP>> LookupIP(const Context& ctx, std::string_view host, std::string_view nameServers) {
  if (const std::optional<IP> literal = ParseIP(host)) {
    return std::vector{*literal};
  }
  return TRY_OR(AskForHost(ctx, host, nameServers), errors::Format("lookup %s: %w", ShownAddress(host), error));
}

Result<std::vector<Address>> Resolve(const Context& ctx, Network network, std::string_view address) {
  if (IsUnix(network)) {
    return std::vector{Address{.Path = std::string(address)}};
  }
  const HostPort parts = TRY(SplitHostPort(address));
  const uint16_t port = TRY(ParsePort(parts.Port));
  const std::vector<IP> hosts = TRY(LookupIP(ctx, parts.Host.empty() ? "0.0.0.0" : parts.Host));
  std::vector<Address> addresses;
  for (const IP& host : hosts) {
    addresses.push_back({.Host = host, .Port = port});
  }
  return addresses;
}

}  // namespace lumeris::net
