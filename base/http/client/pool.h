#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/http/client/connection.h"
#include "base/tasks/clock.h"

namespace lumeris::http::client {

class Pool;

/// The right to one connection with a host, and that connection once there is one. For one task at a time.
/// Destroying it closes the connection and passes the right on.
class Lease {
 public:
  Lease(Lease&&) noexcept = default;
  Lease& operator=(Lease&&) = delete;
  ~Lease();

  /// Null while there is none.
  Connection* Get() const { return connection.get(); }

  /// Closes the connection, if any, and keeps the right.
  void Disconnect() { connection.reset(); }
  void Attach(std::unique_ptr<net::Conn> conn);

  /// Ends the lease, and offers the connection to the next request. `Detach` takes it out of the pool's care instead.
  void Recycle();
  std::unique_ptr<net::Conn> Detach();

 private:
  friend class Pool;
  Lease(std::shared_ptr<Pool> pool, std::string key, std::unique_ptr<Connection> connection)
      : pool(std::move(pool)), key(std::move(key)), connection(std::move(connection)) {}

  void End();

  std::shared_ptr<Pool> pool;  // Null once the lease has ended.
  std::string key;
  std::unique_ptr<Connection> connection;
};

/// A transport's connections. It lives as long as the transport or any lease does. Usable from any thread.
class Pool : public std::enable_shared_from_this<Pool> {
 public:
  /// Zero is no limit, except for `IdlePerHost`.
  struct Limits {
    int64_t PerHost = 0;
    int64_t Idle = 0;
    int64_t IdlePerHost = 0;
    Duration IdleTime{};
  };

  Pool(Limits limits, tasks::Clock& clock) : limits(limits), clock(clock), expiry(clock, [this] { CloseExpired(); }) {}

  /// A lease for a route's key, with the most recently used connection that still looks alive, if there is one. Where
  /// the host's limit is reached, callers wait and are served in the order of their coming.
  Result<Lease> Acquire(const Context& ctx, const std::string& key);

 private:
  friend class Lease;

  struct Waiter {
    std::condition_variable changed;
    bool served = false;
    std::unique_ptr<Connection> connection;
  };

  /// Forgotten when it has neither leases nor idle connections.
  struct Host {
    int64_t leases = 0;
    int64_t idle = 0;
    std::list<Waiter*> waiters;
  };
  using Hosts = std::map<std::string, Host>;

  struct Idle {
    Hosts::iterator host;
    std::unique_ptr<Connection> connection;
    Instant expires;
  };
  using IdleList = std::list<Idle>;

  Result<std::unique_ptr<Connection>> Enter(const Context& ctx, const std::string& key);
  void Leave(const std::string& key, std::unique_ptr<Connection> connection);
  void CloseExpired();

  // The functions from here on are called with the mutex held.
  std::unique_ptr<Connection> TakeIdle(Hosts::iterator host);
  void Park(Hosts::iterator host, std::unique_ptr<Connection> connection);
  void EvictOldest(IdleList& evicted);
  void ForgetIfUnused(Hosts::iterator host);

  const Limits limits;
  tasks::Clock& clock;

  std::mutex mutex;
  Hosts hosts;
  IdleList idle;  // The oldest first.
  tasks::Timer expiry;
};

}  // namespace lumeris::http::client
