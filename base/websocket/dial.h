#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/http/round_tripper.h"
#include "base/websocket/connection.h"

namespace lumeris::websocket {

/// Opens a connection to a "ws" or "wss" URL. The context bounds only this call. User info in the URL is not sent.
Result<std::unique_ptr<Connection>> Dial(const Context& ctx, http::RoundTripper& transport, url::URL url,
                                         size_t maxMessageSize);

/// The "Sec-WebSocket-Accept" with which a server shows that it has understood the client's "Sec-WebSocket-Key".
std::string AcceptKey(std::string_view key);

}  // namespace lumeris::websocket
