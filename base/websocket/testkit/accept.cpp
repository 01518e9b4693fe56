#include "base/websocket/testkit/accept.h"

#include "base/text/format.h"
#include "base/websocket/dial.h"

namespace lumeris::websocket::testkit {

std::unique_ptr<Connection> Accept(http::ResponseWriter& writer, const http::Request& request, size_t maxMessageSize) {
  std::shared_ptr<net::Conn> conn = MUST(writer.Hijack());
  MUST(conn->Write({}, text::Format("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
                                    "Sec-WebSocket-Accept: %s\r\n\r\n",
                                    AcceptKey(request.Header.Get("Sec-WebSocket-Key")))));
  return std::make_unique<Connection>(std::move(conn), Side::Server, maxMessageSize);
}

}  // namespace lumeris::websocket::testkit
