/*
 * Works out the address that this instance advertises, tells addresses apart by who can reach
 * them, and turns the names of peers into IP addresses. ResolvePeers looks each name up once and
 * passes it to AskAgain only if the answer was empty; there Retry repeats the lookup until it
 * succeeds or its context ends. The classifying functions share HostOf, so they take addresses
 * with or without a port.
 */
#include "alertmanager/cluster/addresses.h"

#include <algorithm>

#include "base/net/host_addresses.h"
#include "base/net/shown_address.h"
#include "base/tasks/ticker.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::cluster {
namespace {

constexpr Duration RetryInterval = 2s;

// What can't be split is taken as a host as a whole, so a bare "::1" works too.
std::string HostOf(std::string_view address) {
  const Result<net::HostPort> parts = net::SplitHostPort(address);
  return parts ? parts->Host : std::string(address);
}

bool IsLocalhost(std::string_view host) {
  return text::AsciiEqualFold(host, "localhost");
}

// A private address wins even if public ones are allowed. A query that fails ends the search at
// once and doesn't count as "none found".
Result<net::IP> DiscoverAdvertiseAddress(bool allowPublicAddress) {
  if (const auto own = TRY_OR(net::PrivateHostAddress(), errors::Format("failed to get private IP: %w", error))) {
    return *own;
  }
  if (!allowPublicAddress) {
    return errors::New("no private IP found, explicit advertise addr not provided");
  }
  if (const auto own = TRY_OR(net::PublicHostAddress(), errors::Format("failed to get public IP: %w", error))) {
    return *own;
  }
  return errors::New("no private/public IP found, explicit advertise addr not provided");
}

/// Calls `attempt` every so often until it succeeds. When the context ends, its last failure stands.
Result<> Retry(const Context& ctx, tasks::Clock& clock, Duration interval, const std::function<Result<>()>& attempt) {
  tasks::Ticker ticker(clock, interval);
  for (;;) {
    // The first attempt comes before any wait. When the wait fails, the caller gets the attempt's
    // own error, not that of the context.
    Result<> outcome = attempt();
    if (outcome || !ticker.Wait(ctx)) {
      return outcome;
    }
  }
}

std::string AddressText(const net::IP& host, std::string_view port) {
  return net::JoinHostPort(host.String(), port);
}

/// What a host's name leads to if it had no address at first.
Result<std::vector<net::IP>> AskAgain(const Context& parent, const std::string& peer, const net::HostPort& parts,
                                      std::string_view myAddress, const LookupHost& lookup, bool waitIfEmpty,
                                      tasks::Clock& clock) {
  // A scope of its own, so that cancelling it ends these retries but not the caller's context.
  const CancelScope ctx = parent.WithCancel();
  std::vector<net::IP> found;
  bool hasFailed = false;
  TRY(Retry(ctx, clock, RetryInterval, [&]() -> Result<> {
    // After a failed lookup the next attempt runs with a cancelled context. Whatever its outcome,
    // Retry can't wait again, so there is no third.
    if (hasFailed) {
      ctx.Cancel();  // This attempt is the last one.
    }
    // Set before the lookup because TRY_OR leaves the lambda on failure. An empty answer gets past
    // the reset below, so it can be repeated without limit.
    hasFailed = true;
    found = TRY_OR(lookup(ctx, parts.Host), errors::Format("IP Addr lookup for peer %s: %w", peer, error));
    hasFailed = false;
    // Done before the check for emptiness, so with `waitIfEmpty` a name that leads only to this
    // instance is asked again. The port is compared too: the same host with another port stays.
    std::erase_if(found, [&](const net::IP& host) { return AddressText(host, parts.Port) == myAddress; });
    if (found.empty() && waitIfEmpty) {
      return errors::New("empty IPAddr result. Retrying");
    }
    return {};
  }));
  return found;
}

}  // namespace

Result<net::IP> CalculateAdvertiseAddress(std::string_view bindHost, std::string_view advertiseHost,
                                          bool allowPublicAddress) {
  if (advertiseHost.empty() && IsAny(bindHost)) {
    return DiscoverAdvertiseAddress(allowPublicAddress);
  }
  const std::string_view host = advertiseHost.empty() ? bindHost : advertiseHost;
  const std::optional<net::IP> address = net::ParseIP(host);
  if (!address) {
    return errors::Format("failed to parse %s addr '%s'", advertiseHost.empty() ? "bind" : "advertise", host);
  }
  return *address;
}

bool IsAny(std::string_view address) {
  const std::string host = HostOf(address);
  const std::optional<net::IP> ip = net::ParseIP(host);
  return host.empty() || (ip && ip->IsUnspecified());
}

bool IsUnroutable(std::string_view address) {
  const std::string host = HostOf(address);
  const std::optional<net::IP> ip = net::ParseIP(host);
  return ip ? ip->IsUnspecified() || ip->IsLoopback() : IsLocalhost(host);
}

bool HasNonlocal(const std::vector<std::string>& addresses) {
  return std::ranges::any_of(addresses, [](const std::string& address) {
    const std::string host = HostOf(address);
    const std::optional<net::IP> ip = net::ParseIP(host);
    return ip ? !ip->IsLoopback() : !IsLocalhost(host);
  });
}

Result<std::vector<std::string>> ResolvePeers(const Context& ctx, const std::vector<std::string>& peers,
                                              std::string_view myAddress, const LookupHost& lookup, bool waitIfEmpty,
                                              tasks::Clock& clock) {
  std::vector<std::string> resolved;
  for (const std::string& peer : peers) {
    // One peer without a port fails the whole call, even if others were resolved before it.
    const net::HostPort parts = TRY_OR(
        net::SplitHostPort(peer), errors::Format("split host/port for peer %s: %w", net::ShownAddress(peer), error));
    Result<std::vector<net::IP>> hosts = lookup(ctx, parts.Host);
    if (!hosts) {
      resolved.push_back(peer);
      continue;
    }
    // Only AskAgain takes out `myAddress`. A first answer that isn't empty is used as it is, this
    // instance's address included.
    if (hosts->empty()) {
      hosts = TRY(AskAgain(ctx, peer, parts, myAddress, lookup, waitIfEmpty, clock));
    }
    for (const net::IP& host : *hosts) {
      resolved.push_back(AddressText(host, parts.Port));
    }
  }
  return resolved;
}

}  // namespace lumeris::alertmanager::cluster
