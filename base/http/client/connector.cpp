/*
 * Builds a connection in layers: a dial to the target or its proxy, TLS with the proxy if that is
 * secure, a tunnel unless the route speaks to the proxy itself, and TLS with a secure target on
 * top. An error in any layer drops what was built so far. The two TLS contexts are made on first
 * need and then shared by later connections.
 */
#include "base/http/client/connector.h"

#include "base/http/client/connection.h"
#include "base/http/client/time_limit.h"
#include "base/net/errors.h"
#include "base/net/tls.h"

namespace lumeris::http::client {
namespace {

constexpr Duration TunnelTimeout = 1min;

Result<std::string> TunnelRequest(const Route& route) {
  std::string head;
  TRY(wire::AppendRequestLine(head, "CONNECT", route.Target.Address));
  wire::AppendField(head, "Host", route.Target.Address);
  if (!route.ProxyAuthorization.empty()) {
    wire::AppendField(head, "Proxy-Authorization", route.ProxyAuthorization);
  }
  return head.append(wire::LineEnd);
}

Result<net::TLSContext> ForProxy(net::TLSConfig config) {
  // A configured name is meant for the target. Only this copy loses it, so `options.TLS` still has
  // it for the target's own context.
  config.ServerName.clear();
  return net::TLSContext::ForClient(config);
}

}  // namespace

Connector::Connected Connector::Connect(const Context& ctx, const Route& route) {
  std::unique_ptr<net::Conn> conn;
  if (route.Proxy) {
    // Marks whatever fails up to the open tunnel, a refusal included, as a proxy error; a failure
    // in the TLS with the target that follows is not marked.
    conn = TRY_OR(ConnectToProxy(ctx, route), net::NewOpError("proxy", "tcp", route.Proxy->Address, error));
  } else {
    conn = TRY(options.Dial(ctx, route.Target.Address));
  }
  if (!route.Target.Secure) {
    return conn;
  }
  const net::TLSContext tls = TRY(targetTLS.Do(ctx, [this] { return net::TLSContext::ForClient(options.TLS); }));
  return Secure(ctx, std::move(conn), tls, route.Target.Host);
}

Connector::Connected Connector::ConnectToProxy(const Context& ctx, const Route& route) {
  std::unique_ptr<net::Conn> conn = TRY(options.Dial(ctx, route.Proxy->Address));
  if (route.Proxy->Secure) {
    const net::TLSContext tls = TRY(proxyTLS.Do(ctx, [this] { return ForProxy(options.TLS); }));
    conn = TRY(Secure(ctx, std::move(conn), tls, route.Proxy->Host));
  }
  if (!route.SpeaksToProxy()) {
    TRY(OpenTunnel(ctx, *conn, route));
  }
  return conn;
}

Result<> Connector::OpenTunnel(const Context& ctx, net::Conn& conn, const Route& route) const {
  const std::string request = TRY(TunnelRequest(route));
  // One minute for sending the request and reading the answer together.
  TimeLimit limit(ctx, *options.Clock, TunnelTimeout, "http: timeout awaiting the proxy's tunnel");
  limit.Start();
  TRY_OR(conn.Write(limit.GetContext(), request), limit.Explain(error));

  // Goes away at the end of this function along with all it has read ahead, so nothing may be left
  // in it when the tunnel is handed on.
  net::BufferedReader input(conn);
  const ResponseHead head = TRY_OR(
      ReadResponseHead(limit.GetContext(), input, "CONNECT", options.MaxResponseHeaderBytes), limit.Explain(error));
  if (head.Response.StatusCode < StatusOK || head.Response.StatusCode >= StatusMultipleChoices) {
    return errors::Format("tunnel refused: %s", head.Response.Status);
  }
  // In TLS the client speaks first.
  if (!input.Buffered().empty()) {
    return errors::New("unexpected data in a new tunnel");
  }
  return {};
}

Connector::Connected Connector::Secure(const Context& ctx, std::unique_ptr<net::Conn> conn, const net::TLSContext& tls,
                                       std::string_view host) const {
  std::unique_ptr<net::TLSConn> secured = TRY(net::TLSConn::Client(std::move(conn), tls, host));
  TimeLimit limit(ctx, *options.Clock, options.TLSHandshakeTimeout, "http: TLS handshake timeout");
  limit.Start();
  TRY_OR(secured->Handshake(limit.GetContext()), limit.Explain(error));
  return secured;
}

}  // namespace lumeris::http::client
