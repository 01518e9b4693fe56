#pragma once

#include <string>
#include <string_view>

#include "base/net/conn_pool.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::memcached {

inline constexpr errors::Named ErrCacheMiss{"memcache: cache miss"};
/// A key has 1 to 250 bytes, none of them white space or a control character. Any other is not sent.
inline constexpr errors::Named ErrMalformedKey{"memcache: key is empty, too long or holds a forbidden character"};

struct Options {
  std::string Address;  ///< "host:port".
  size_t PoolSize = 32;
  Duration Timeout = 3s;  ///< For an operation, with all that it has to wait for.
};

/// Speaks the text protocol to one memcached server. It connects when it needs to, so also after the server was down.
/// Safe to use from any thread.
class Client {
 public:
  Client(const Options& options, const tasks::Clock& clock);

  /// Like `Delete`, fails with `ErrCacheMiss` for a missing key.
  Result<std::string> Get(const Context& ctx, std::string_view key);
  Result<> Delete(const Context& ctx, std::string_view key);

  /// `expire` counts in whole seconds, and is at least one.
  Result<> Set(const Context& ctx, std::string_view key, std::string_view value, Duration expire);

 private:
  struct Answer;

  Result<Answer> Call(const Context& ctx, std::string_view key, std::string_view request,
                      std::initializer_list<std::string_view> expected);

  const tasks::Clock& clock;
  net::ConnPool pool;
};

}  // namespace lumeris::memcached
