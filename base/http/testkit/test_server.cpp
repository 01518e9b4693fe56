#include "base/http/testkit/test_server.h"

#include "base/net/testkit/certificates.h"

namespace lumeris::http::testkit {

TestServer::TestServer(Handler handler, ServerOptions options)
    : TestServer(std::move(handler), std::move(options), "") {}

TestServer TestServer::WithTLS(Handler handler, ServerOptions options) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials credentials = authority.Issue();
  options.TLS = net::TLSConfig{.Certificate = MUST(net::KeyPair::FromPEM(credentials.Certificate, credentials.Key)),
                               .NextProtos = {"h2", "http/1.1"}};
  return TestServer(std::move(handler), std::move(options), authority.Root());
}

TestServer::TestServer(Handler handler, ServerOptions options, std::string root)
    : scheme(options.TLS ? "https" : "http"),
      root(std::move(root)),
      listener(MUST(net::Listen(Context::Background(), net::Network::TCP, "127.0.0.1:0"))) {
  options.Loops = 1;
  server = MUST(Server::New(std::move(handler), std::move(options)));
  serving.Start([this](const Context&) { return server->Serve(*listener); });
}

TestServer::~TestServer() {
  server->Close();
}

}  // namespace lumeris::http::testkit
