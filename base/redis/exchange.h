#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/net/conn.h"
#include "base/redis/client.h"

namespace lumeris::net {
class Outbox;
}

/// What all connections to Redis begin with.
namespace lumeris::redis {

struct Connection {
  std::unique_ptr<net::Conn> Conn;
  net::Outbox* Outbox = nullptr;  ///< At the bottom of `Conn`. It keeps no backlog yet: writing waits.
};

/// Connects, signs in and chooses the database.
Result<Connection> Connect(const Context& ctx, const Options& options);

/// Reads exactly so many replies.
Result<std::vector<Reply>> Receive(const Context& ctx, net::Conn& conn, size_t count);

/// An error reply becomes a failure.
Result<Reply> UnlessRefused(Reply reply);

}  // namespace lumeris::redis
