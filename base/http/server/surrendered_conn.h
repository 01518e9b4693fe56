#pragma once

#include "base/net/event_loops.h"
#include "base/net/forwarding_conn.h"
#include "base/net/outbox.h"

namespace lumeris::http::server {

/// The connection that `Hijack` gives a handler. `TakeOver` finds its outbox and the event loops in it.
class SurrenderedConn final : public net::ForwardingConn {
 public:
  SurrenderedConn(std::shared_ptr<net::Conn> conn, net::Outbox& outbox, net::EventLoops& loops)
      : ForwardingConn(std::move(conn)), Outbox(outbox), Loops(loops) {}

  net::Outbox& Outbox;
  net::EventLoops& Loops;
};

}  // namespace lumeris::http::server
