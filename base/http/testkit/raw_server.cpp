#include "base/http/testkit/raw_server.h"

namespace lumeris::http::testkit {

RawServer::RawServer() : listener(MUST(net::Listen(Context::Background(), net::Network::TCP, "127.0.0.1:0"))) {}

std::unique_ptr<RawClient> RawServer::Accept() {
  return std::make_unique<RawClient>(MUST(listener->Accept(Context::Background().WithTimeout(1min))));
}

}  // namespace lumeris::http::testkit
