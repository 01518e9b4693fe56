/*
 * Splits an address into host and port by first making sure that a port is there, then leaving the
 * parsing to `net::SplitHostPort`.
 */
#include "pkg/util/address.h"

#include "base/net/shown_address.h"
#include "base/text/strings.h"
#include "pkg/util/strings.h"

namespace lumeris::util {

Result<net::HostPort> SplitHostPortDefault(std::string_view input, std::string_view defaultHost,
                                           std::string_view defaultPort) {
  if (input.empty()) {
    return net::HostPort{std::string(defaultHost), std::string(defaultPort)};
  }
  // An IPv6 address has colons of its own, so only those after the closing bracket announce a
  // port. Without brackets "::1" seems to have one and fails in the split.
  const size_t portSearchStart = input.starts_with('[') ? input.rfind(']') : 0;
  if (portSearchStart == std::string_view::npos) {
    return errors::Format("malformed IPv6 address: '%s'", net::ShownAddress(input));
  }
  const bool hasPort = input.substr(portSearchStart).contains(':');
  const std::string address = hasPort ? std::string(input) : text::Concat(input, ":", defaultPort);
  const net::HostPort parts =
      TRY_OR(net::SplitHostPort(address),
             errors::Format("net.SplitHostPort failed for '%s': %w", net::ShownAddress(address), error));
  // Either half may still be empty, as the host in ":5432".
  return net::HostPort{StringsFallback2(parts.Host, defaultHost), StringsFallback2(parts.Port, defaultPort)};
}

}  // namespace lumeris::util
