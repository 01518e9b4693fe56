/*
 * Translates between the kinds of socket and their names.
 */
#include "base/net/network.h"

namespace lumeris::net {

std::string_view NetworkName(Network network) {
  if (IsUnix(network)) {
    return IsStream(network) ? "unix" : "unixgram";
  }
  return IsStream(network) ? "tcp" : "udp";
}

Result<Network> ParseNetwork(std::string_view name) {
  // `NetworkName` is the only table of names, but a new kind must be added to this list to be
  // found.
  for (const Network network : {Network::TCP, Network::UDP, Network::Unix, Network::UnixDatagram}) {
    if (NetworkName(network) == name) {
      return network;
    }
  }
  return errors::Format("unknown network %s", name);
}

}  // namespace lumeris::net
