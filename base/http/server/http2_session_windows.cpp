/*
 * Fails when a connection on Windows is to be served over HTTP/2.
 */
#include "base/errors/error.h"
#include "base/http/server/protocol.h"

namespace lumeris::http::server {

std::unique_ptr<Protocol> NewHTTP2(Connection&) {
  errors::Fail("programs for Windows serve no HTTP/2");
}

}  // namespace lumeris::http::server
