#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/net/conn.h"

namespace lumeris::net {

/// Connections to one server that answers each request and says nothing unasked, such as a cache. They are opened when
/// they are needed. Safe to use from any thread.
class ConnPool {
 public:
  /// Makes a connection ready for requests. Its context ends with the time limit.
  using Opener = std::function<Result<std::unique_ptr<Conn>>(const Context&)>;

  ConnPool(size_t size, Duration timeout, Opener open) : size(size), timeout(timeout), open(std::move(open)) {}

  /// Lends a connection to `exchange`, which sends a request and reads all of the answer. When it fails, nobody knows
  /// what is still on its way, so the connection is closed. The time limit covers everything: the wait for a free
  /// connection, the opening of a new one, and the exchange.
  Result<> Use(const Context& ctx, const std::function<Result<>(Conn&)>& exchange);

 private:
  class Place;

  Result<std::unique_ptr<Conn>> TakePlace(const Context& ctx, Instant deadline);
  void ReturnPlace(std::unique_ptr<Conn> conn);

  const size_t size;
  const Duration timeout;
  const Opener open;

  std::mutex mutex;
  std::condition_variable placeReturned;
  size_t placesTaken = 0;
  std::vector<std::unique_ptr<Conn>> idle;
};

}  // namespace lumeris::net
