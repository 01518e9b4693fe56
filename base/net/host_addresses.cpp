/*
 * Lists the addresses of the running interfaces and picks a private or a public one from them.
 * `HostAddresses` filters what the system reports, learns through `AddressTowards` which address
 * outgoing traffic would use, and sorts by that. The functions for a single address take the first
 * match, so they depend on this order.
 */
#include "base/net/host_addresses.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

#include <algorithm>
#include <memory>

#include "base/net/system.h"
#include "base/os/error.h"

namespace lumeris::net {
namespace {

bool IsInAny(const IP& address, std::initializer_list<std::string_view> networks) {
  return std::ranges::any_of(networks, [&](std::string_view text) { return MUST(ParseCIDR(text)).Contains(address); });
}

/// Connecting a datagram socket sends nothing, but the system chooses the address to speak from.
std::optional<IP> AddressTowards(const IP& somewhere) {
  constexpr uint16_t AnyPort = 9;
  auto target = MUST(system::SocketAddress::From({.Host = somewhere, .Port = AnyPort}));
  const Result<os::Descriptor> socket = system::OpenSocket(Network::UDP, target);
  // Without a route for this IP version the connect fails, and then no address counts as the main
  // one.
  if (!socket || connect(socket->Get(), target.Raw(), target.Size) != 0) {
    return std::nullopt;
  }
  return system::LocalAddress(socket->Get()).Host;
}

Result<std::optional<IP>> FirstHostAddress(bool isPrivate) {
  const std::vector<IP> addresses = TRY(HostAddresses());
  const auto found = std::ranges::find(addresses, isPrivate, IsPrivate);
  return found != addresses.end() ? std::optional(*found) : std::nullopt;
}

}  // namespace

Result<std::vector<IP>> HostAddresses() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) {
    return os::LastError("getifaddrs");
  }
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  std::vector<IP> addresses;
  for (const ifaddrs* one = list; one != nullptr; one = one->ifa_next) {
    // An interface may come without an address, and `ifa_addr` is null then.
    const int family = one->ifa_addr != nullptr ? one->ifa_addr->sa_family : AF_UNSPEC;
    if ((one->ifa_flags & IFF_UP) == 0 || (family != AF_INET && family != AF_INET6)) {
      continue;
    }
    const socklen_t size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    const IP address = *system::SocketAddress::From(*one->ifa_addr, size).ToAddress().Host;
    if (!address.IsLoopback() && !IsInAny(address, {"169.254.0.0/16", "fe80::/10"})) {
      addresses.push_back(address);
    }
  }
  // Both targets lie in ranges reserved for documentation. They only make the system choose a
  // route.
  const std::optional<IP> towardsV4 = AddressTowards(IP::V4(192, 0, 2, 1));
  const std::optional<IP> towardsV6 = AddressTowards(*ParseIP("2001:db8::1"));
  // False sorts before true: the main IPv4 address has (false, false), another IPv4 one (false,
  // true), the main IPv6 one (true, false). The sort is stable, so equals stay in the system's
  // order.
  std::ranges::stable_sort(addresses, {}, [&](const IP& address) {
    const bool isMain = address == towardsV4 || address == towardsV6;
    return std::pair(!address.IsV4(), !isMain);
  });
  return addresses;
}

bool IsPrivate(const IP& address) {
  return IsInAny(address, {"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "100.64.0.0/10", "fc00::/7"});
}

Result<std::optional<IP>> PrivateHostAddress() {
  return FirstHostAddress(true);
}

Result<std::optional<IP>> PublicHostAddress() {
  return FirstHostAddress(false);
}

}  // namespace lumeris::net
