#pragma once

#include <memory>

#include "base/http/handler.h"
#include "base/net/conn.h"
#include "base/websocket/connection.h"

namespace lumeris::websocket::testkit {

/// The server's side of a connection that a client asks for with a good request.
std::unique_ptr<Connection> Accept(http::ResponseWriter& writer, const http::Request& request,
                                   size_t maxMessageSize = 1 << 20);

}  // namespace lumeris::websocket::testkit
