#pragma once

#include <memory>

#include "base/http/client/route.h"
#include "base/http/transport.h"
#include "base/tasks/once.h"

namespace lumeris::http::client {

/// Opens a transport's connections: dials, tunnels through a proxy, and shakes hands. Usable from any thread.
class Connector {
 public:
  /// The options must have a clock, and outlive the connector.
  explicit Connector(const TransportOptions& options) : options(options) {}

  Result<std::unique_ptr<net::Conn>> Connect(const Context& ctx, const Route& route);

 private:
  using Connected = Result<std::unique_ptr<net::Conn>>;

  Connected ConnectToProxy(const Context& ctx, const Route& route);
  Result<> OpenTunnel(const Context& ctx, net::Conn& conn, const Route& route) const;
  Connected Secure(const Context& ctx, std::unique_ptr<net::Conn> conn, const net::TLSContext& tls,
                   std::string_view host) const;

  const TransportOptions& options;

  // Dear to make, and many transports never need them.
  tasks::Once<net::TLSContext> targetTLS;
  tasks::Once<net::TLSContext> proxyTLS;
};

}  // namespace lumeris::http::client
