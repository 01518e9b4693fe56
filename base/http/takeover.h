#pragma once

#include <memory>

#include "base/errors/result.h"

namespace lumeris::net {
class Conn;
class EventLoops;
class Outbox;
}  // namespace lumeris::net

namespace lumeris::http {

class ResponseWriter;

/// A connection that a handler took from the server to let it rest on the event loops, like the server's own.
struct Surrendered {
  std::unique_ptr<net::Conn> Conn;
  /// Lives at the bottom of `Conn`, whose writes therefore never wait; see there for what the new owner has to do.
  net::Outbox& Outbox;
  /// The server's own. They take watchers until the handler returns, and end with the server. Some input may have been
  /// read ahead, and is not announced.
  net::EventLoops& Loops;
};

/// Like `ResponseWriter::Hijack`, for an owner that lets the connection rest on the event loops.
Result<Surrendered> TakeOver(ResponseWriter& writer);

}  // namespace lumeris::http
