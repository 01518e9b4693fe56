/*
 * Makes a server-side `Connection` for tests; the handshake must be answered before the connection
 * is taken from the writer.
 */
#include "base/websocket/testkit/accept.h"

#include "base/websocket/accept.h"

namespace lumeris::websocket::testkit {

std::unique_ptr<Connection> Accept(http::ResponseWriter& writer, const http::Request& request, size_t maxMessageSize) {
  MUST(websocket::Accept(writer, request));
  return std::make_unique<Connection>(MUST(writer.Hijack()), Side::Server, maxMessageSize);
}

}  // namespace lumeris::websocket::testkit
