#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/net/address.h"

namespace lumeris::tasks {
class Clock;
}

/// Under which address an instance makes itself known, and where it finds the others. Where nothing else is said, an
/// address is "host:port" or a host alone.
namespace lumeris::alertmanager::cluster {

/// The address of this instance for the others: the advertised host, the one that it listens on, or one of the
/// machine's own if it listens on all. Of the machine's own, a public one is taken only if `allowPublicAddress` is set.
Result<net::IP> CalculateAdvertiseAddress(std::string_view bindHost, std::string_view advertiseHost,
                                          bool allowPublicAddress);

/// Whether it stands for all addresses of the machine.
bool IsAny(std::string_view address);
/// Whether other machines can't reach it.
bool IsUnroutable(std::string_view address);
/// Whether any of them is meant to be on another machine.
bool HasNonlocal(const std::vector<std::string>& addresses);

using LookupHost = std::function<Result<std::vector<net::IP>>(const Context& ctx, const std::string& host)>;

/// The addresses of the known peers. A name that can't be looked up stays as it is. One without any address is looked
/// up again; with `waitIfEmpty` until it has one besides `myAddress`, this instance's own.
Result<std::vector<std::string>> ResolvePeers(const Context& ctx, const std::vector<std::string>& peers,
                                              std::string_view myAddress, const LookupHost& lookup, bool waitIfEmpty,
                                              tasks::Clock& clock);

}  // namespace lumeris::alertmanager::cluster
