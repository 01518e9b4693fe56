#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/conn_pool.h"
#include "base/net/tls_config.h"
#include "base/redis/wire.h"

namespace lumeris::redis {

struct Options {
  std::string Address;  ///< "host:port". Empty is localhost:6379.
  std::string Password;
  int Database = 0;
  int PoolSize = 0;  ///< The most connections. 32 unless positive.
  std::optional<net::TLSContext> TLS;
  Duration Timeout = 3s;  ///< For a command, with all that it has to wait for.
};

/// The payload of the error that stands for an error reply: `error.As<redis::ServerError>()`.
struct ServerError {
  std::string Message;  ///< Such as "WRONGTYPE Operation against a key ...".

  std::string Text() const { return Message; }
};

/// Commands to one Redis server. It connects when it needs to, so also after the server was down, and never sends a
/// command twice. Safe to use from any thread.
class Client {
 public:
  explicit Client(const Options& options);

  /// Any command that has exactly one reply and leaves the connection as it was: `Do(ctx, {"HGETALL", key})`.
  Result<Reply> Do(const Context& ctx, std::span<const std::string_view> command) { return Call(ctx, command, {}); }
  Result<Reply> Do(const Context& ctx, std::initializer_list<std::string_view> command) {
    return Call(ctx, command, {});
  }

  using Words = std::vector<std::string_view>;

  /// Runs the commands as one, between MULTI and EXEC, with nobody else's in between. Returns their replies. A refusal
  /// of one is a failure; the others may have been done all the same.
  Result<std::vector<Reply>> Transact(const Context& ctx, std::span<const Words> commands);
  Result<std::vector<Reply>> Transact(const Context& ctx, std::initializer_list<Words> commands) {
    return Transact(ctx, std::span(commands));
  }

  /// Nothing for a missing key.
  Result<std::optional<std::string>> Get(const Context& ctx, std::string_view key);

  /// `expire` is positive, and is rounded up to milliseconds.
  Result<> Set(const Context& ctx, std::string_view key, std::string_view value, Duration expire);

  /// A missing key is fine.
  Result<> Del(const Context& ctx, std::string_view key);

 private:
  /// Unless `expected` is empty, a reply of any other kind is a failure.
  Result<Reply> Call(const Context& ctx, std::span<const std::string_view> command,
                     std::initializer_list<Reply::Kind> expected);

  net::ConnPool pool;
};

}  // namespace lumeris::redis
