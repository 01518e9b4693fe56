#pragma once

#include <string_view>

#include "base/errors/result.h"
#include "base/time/duration.h"

namespace lumeris::net {

/// The kinds of socket. Addresses are "host:port" for TCP and UDP, and a path for the others.
enum class Network { TCP, UDP, Unix, UnixDatagram };

/// "tcp", "udp", "unix" or "unixgram".
std::string_view NetworkName(Network network);
/// The reverse of `NetworkName`. Fails with "unknown network NAME".
Result<Network> ParseNetwork(std::string_view name);

constexpr bool IsUnix(Network network) {
  return network == Network::Unix || network == Network::UnixDatagram;
}

constexpr bool IsStream(Network network) {
  return network == Network::TCP || network == Network::Unix;
}

/// How long a TCP connection may be silent before the system probes whether its peer is still there.
inline constexpr Duration DefaultKeepAlive = 15s;

}  // namespace lumeris::net
