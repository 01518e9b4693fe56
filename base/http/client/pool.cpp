/*
 * Hands out leases per host and keeps returned connections for reuse. `Acquire` enters the host,
 * waiting if its limit is reached, and takes the newest idle connection that is still silent;
 * without one, the lease starts empty. Ending a lease leads to `Leave`, which gives its place to
 * the first waiter, or else parks or closes the connection. Idle connections of all hosts stand in
 * one list by age, which serves both the total limit and a single expiry timer.
 */
#include "base/http/client/pool.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/net/errors.h"
#include "base/net/forwarding_conn.h"
#include "base/tasks/wait.h"

namespace lumeris::http::client {
namespace {

/// Nobody watches an idle connection, so this is where one learns that the server has closed it or spoken out of turn.
bool IsSilent(const Connection& connection) {
  std::array<char, 1> byte;
  // Only "would block" means open with nothing to read; a byte, an end or any other error rules
  // the connection out.
  return connection.Conn->ReadNow(byte).Is(net::ErrWouldBlock);
}

}  // namespace

Lease::~Lease() {
  // Comes first so that `End` passes on the right without a connection. A lease that has ended or
  // was moved from has no pool, and then `End` does nothing.
  Disconnect();
  End();
}

void Lease::Attach(std::unique_ptr<net::Conn> conn) {
  connection = std::make_unique<Connection>(std::move(conn));
}

void Lease::Recycle() {
  connection->Input.Shrink();
  End();
}

std::unique_ptr<net::Conn> Lease::Detach() {
  std::unique_ptr<net::Conn> conn = net::WithReadAhead(std::move(connection->Conn), connection->Input.Buffered());
  connection.reset();
  End();
  return conn;
}

void Lease::End() {
  if (pool) {
    // The pointer is cleared first, so a lease leaves only once, and the temporary keeps the pool
    // alive until `Leave` has returned.
    std::exchange(pool, nullptr)->Leave(key, std::move(connection));
  }
}

Result<Lease> Pool::Acquire(const Context& ctx, const std::string& key) {
  std::unique_ptr<Connection> connection = TRY(Enter(ctx, key));
  while (connection && !IsSilent(*connection)) {
    // Closed before the lock is taken. The lease counted by `Enter` keeps the host's entry in the
    // map, so the lookup below finds it.
    connection.reset();
    const std::lock_guard lock(mutex);
    connection = TakeIdle(hosts.find(key));
  }
  return Lease(shared_from_this(), key, std::move(connection));
}

// A new connection is only made when none is idle, so limiting the leases limits the connections.
Result<std::unique_ptr<Connection>> Pool::Enter(const Context& ctx, const std::string& key) {
  std::unique_lock lock(mutex);
  const auto entry = hosts.try_emplace(key).first;
  Host& host = entry->second;
  if (limits.PerHost <= 0 || host.leases < limits.PerHost) {
    ++host.leases;
    return TakeIdle(entry);
  }

  Waiter waiter;
  const auto place = host.waiters.insert(host.waiters.end(), &waiter);
  if (const Result<> waited = tasks::WaitUntil(ctx, lock, waiter.changed, [&] { return waiter.served; }); !waited) {
    host.waiters.erase(place);
    return waited.Err();
  }
  return std::move(waiter.connection);
}

// What is not kept is closed after the lock is gone, as the parameter and `evicted` outlive it.
void Pool::Leave(const std::string& key, std::unique_ptr<Connection> connection) {
  IdleList evicted;
  const std::lock_guard lock(mutex);
  const auto entry = hosts.find(key);
  Host& host = entry->second;
  if (!host.waiters.empty()) {
    // `leases` stays as it is, since the place only changes hands; the connection passed on may be
    // null. The waiter lives on its own task's stack, so it is notified while the lock still keeps
    // it there.
    Waiter& next = *host.waiters.front();
    host.waiters.pop_front();
    next.connection = std::move(connection);
    next.served = true;
    next.changed.notify_one();
    return;
  }

  --host.leases;
  if (connection && host.idle < limits.IdlePerHost) {
    Park(entry, std::move(connection));
  }
  ForgetIfUnused(entry);
  if (limits.Idle > 0 && std::ssize(idle) > limits.Idle) {
    EvictOldest(evicted);
  }
}

void Pool::CloseExpired() {
  IdleList evicted;
  const std::lock_guard lock(mutex);
  const Instant now = clock.Monotonic();
  // All get the same idle time, so the oldest expires first. If the timer rings for a connection
  // taken meanwhile, it is just set anew for the next.
  while (!idle.empty() && idle.front().expires <= now) {
    EvictOldest(evicted);
  }
  if (!idle.empty()) {
    expiry.SetAt(idle.front().expires);
  }
}

std::unique_ptr<Connection> Pool::TakeIdle(Hosts::iterator host) {
  if (host->second.idle == 0) {
    return nullptr;
  }
  const auto newest = std::ranges::find(idle.rbegin(), idle.rend(), host, &Idle::host);
  std::unique_ptr<Connection> connection = std::move(newest->connection);
  idle.erase(std::prev(newest.base()));
  --host->second.idle;
  return connection;
}

void Pool::Park(Hosts::iterator host, std::unique_ptr<Connection> connection) {
  const Instant expires = limits.IdleTime > 0s ? tasks::SaturatingAdd(clock.Monotonic(), limits.IdleTime) : Never;
  // With others in the list the timer is set already, for an earlier time.
  if (idle.empty() && expires != Never) {
    expiry.SetAt(expires);
  }
  idle.push_back({host, std::move(connection), expires});
  ++host->second.idle;
}

void Pool::EvictOldest(IdleList& evicted) {
  const Hosts::iterator host = idle.front().host;
  evicted.splice(evicted.end(), idle, idle.begin());
  --host->second.idle;
  ForgetIfUnused(host);
}

void Pool::ForgetIfUnused(Hosts::iterator host) {
  // Waiters need no check: they exist only while the leases are at a limit above zero.
  if (host->second.leases == 0 && host->second.idle == 0) {
    hosts.erase(host);
  }
}

}  // namespace lumeris::http::client
