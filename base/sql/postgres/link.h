#pragma once

#include <libpq-fe.h>

#include <memory>
#include <string_view>

#include "base/context/context.h"
#include "base/sql/postgres/options.h"

namespace lumeris::sql::postgres {

struct ClearReply {
  void operator()(PGresult* reply) const { PQclear(reply); }
};

using Reply = std::unique_ptr<PGresult, ClearReply>;

/// A connection of libpq whose every wait ends with a context. Only for the driver.
class Link {
 public:
  Link() = default;
  Link(const Link&) = delete;
  Link& operator=(const Link&) = delete;
  ~Link() { PQfinish(handle); }

  Result<> Connect(const Context& ctx, const Options& options);

  PGconn* Handle() const { return handle; }

  /// Follows one of libpq's PQsend calls, which returned `sent`.
  Result<> Flush(const Context& ctx, int sent);
  /// The next reply to what was sent; null after the last. A refusal is an error, and leaves no further reply.
  Result<Reply> Receive(const Context& ctx);
  /// Receives all replies and returns the last one, if there was any.
  Result<Reply> ReceiveLast(const Context& ctx);

  bool IsBroken() const { return givenUp || PQstatus(handle) != CONNECTION_OK; }
  bool IsStillConnected();

 private:
  Result<Reply> ReceiveAny(const Context& ctx);
  Result<> Wait(const Context& ctx, short events);
  Error RefusalIn(const PGresult* reply) const;
  /// Why libpq fails. A network failure is a `net::OpError` of that operation.
  Error LibraryFailure(std::string_view operation) const;

  PGconn* handle = nullptr;
  bool givenUp = false;
};

}  // namespace lumeris::sql::postgres
