#pragma once

#include "base/net/event_loops.h"
#include "base/net/forwarding_conn.h"
#include "base/net/outbox.h"

namespace lumeris::http::server {

/// What a handler gets that takes a connection. `TakeOver` finds the rest in it.
class SurrenderedConn final : public net::ForwardingConn {
 public:
  SurrenderedConn(std::shared_ptr<net::Conn> conn, net::Outbox& outbox, net::EventLoops& loops)
      : ForwardingConn(std::move(conn)), Outbox(outbox), Loops(loops) {}

  net::Outbox& Outbox;
  net::EventLoops& Loops;
};

}  // namespace lumeris::http::server
