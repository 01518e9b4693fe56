#pragma once

#include "base/errors/result.h"

namespace lumeris::http {
struct Request;
class ResponseWriter;
}  // namespace lumeris::http

namespace lumeris::websocket {

/// Answers a client's handshake. Then take the connection: with `Hijack` for a `Connection`, with `http::TakeOver` for
/// a `RestingConnection`. Anything but a good handshake is refused, and fails.
///
/// Browsers let every page connect to everywhere, with cookies: look at "Origin" first.
Result<> Accept(http::ResponseWriter& writer, const http::Request& request);

}  // namespace lumeris::websocket
