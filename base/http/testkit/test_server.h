#pragma once

#include <memory>
#include <string>

#include "base/http/server.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"

namespace lumeris::http::testkit {

/// A peer for tests: serves a handler on a free port of the loopback host, from its construction to its destruction.
/// Declare it after everything that the handler uses.
///
///   TestServer peer([](ResponseWriter& writer, Request&) { writer.WriteHeader(StatusNoContent); });
///   Fetch(peer.URL() + "/ping");
class TestServer {
 public:
  explicit TestServer(Handler handler, ServerOptions options = {});
  /// With TLS and HTTP/2, under a certificate for "localhost" and the loopback addresses that `Root` has signed.
  static TestServer WithTLS(Handler handler, ServerOptions options = {});
  ~TestServer();

  /// "127.0.0.1:PORT".
  std::string Address() const { return listener->Addr().String(); }
  /// The scheme and the address, without a slash at the end.
  std::string URL() const { return scheme + "://" + Address(); }
  /// The certificate to trust as PEM text, for a server made by `WithTLS`.
  const std::string& Root() const { return root; }

  Result<> Shutdown(const Context& ctx) { return server->Shutdown(ctx); }

 private:
  TestServer(Handler handler, ServerOptions options, std::string root);

  const std::string scheme;
  const std::string root;
  std::unique_ptr<net::Listener> listener;
  std::unique_ptr<Server> server;
  tasks::Group serving;
};

}  // namespace lumeris::http::testkit
