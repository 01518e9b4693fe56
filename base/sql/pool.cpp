#include "base/sql/pool.h"

#include <utility>

#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::sql {
namespace {

bool Exceeds(Duration age, Duration limit) {
  return limit > Duration::zero() && age >= limit;
}

}  // namespace

Result<> PooledConnection::CheckReady() const {
  if (Cursor) {
    return ErrRowsOpen;
  }
  if (Driver->IsBroken()) {
    return ErrBadConnection;
  }
  return {};
}

Result<> PooledConnection::CloseCursor() {
  const auto closing = std::move(Cursor);
  return closing ? closing->Close() : Result<>();
}

Result<driver::Statement*> PooledConnection::StatementFor(const Context& ctx,
                                                          const std::shared_ptr<const std::string>& text) {
  for (const Prepared& prepared : Statements) {
    if (prepared.Text.lock() == text) {
      return prepared.Statement.get();
    }
  }
  ForgetUnusedStatements();
  auto statement = TRY(Driver->Prepare(ctx, *text));
  Statements.push_back({text, std::move(statement)});
  return Statements.back().Statement.get();
}

void PooledConnection::ForgetUnusedStatements() {
  std::erase_if(Statements, [](const Prepared& prepared) { return prepared.Text.expired(); });
}

Pool::Pool(std::unique_ptr<driver::Connector> connector, std::shared_ptr<Hooks> hooks, tasks::Clock& clock)
    : connector(std::move(connector)), hooks(std::move(hooks)), clock(clock) {}

Result<std::shared_ptr<PooledConnection>> Pool::Acquire(const Context& ctx) {
  TRY(ctx.Check());
  Place place = TRY(TakePlace(ctx));
  if (place && !place->Driver->IsStillConnected()) {
    place.reset();
  }
  if (!place) {
    auto connected = connector->Connect(ctx);
    if (!connected) {
      GiveBack(nullptr);
      return connected.Err();
    }
    place = std::make_unique<PooledConnection>();
    place->Driver = std::move(*connected);
    place->OpenedAt = clock.Monotonic();
  }
  return std::shared_ptr<PooledConnection>(
      place.release(), [pool = shared_from_this()](PooledConnection* used) { pool->GiveBack(Place(used)); });
}

Result<Pool::Place> Pool::TakePlace(const Context& ctx) {
  Leavers leavers;
  std::unique_lock lock(mutex);
  if (closed) {
    return ErrClosed;
  }
  RetireAged(leavers);
  if (HasFreePlace()) {
    return TakeFreePlace();
  }
  return WaitForPlace(ctx, lock);
}

Result<Pool::Place> Pool::WaitForPlace(const Context& ctx, std::unique_lock<std::mutex>& lock) {
  Waiter waiter;
  waiters.push_back(&waiter);
  counters.WaitCount++;
  const Instant start = clock.Monotonic();
  const Result<> waited = tasks::WaitUntil(ctx, lock, waiter.woken, [&] { return waiter.granted || closed; });
  counters.WaitDuration += clock.Since(start);
  if (waiter.granted) {
    return std::move(*waiter.granted);
  }
  std::erase(waiters, &waiter);
  return waited ? Error(ErrClosed) : waited.Err();
}

void Pool::GiveBack(Place place) {
  if (place) {
    place->ForgetUnusedStatements();
    if (place->Spoilt || place->Driver->IsBroken()) {
      place.reset();
    }
  }
  Leavers leavers;
  const std::lock_guard lock(mutex);
  inUse--;
  if (place) {
    place->IdleSince = clock.Monotonic();
    idle.push_back(std::move(place));
  }
  Settle(leavers);
}

bool Pool::HasFreePlace() const {
  return limits.MaxOpen == 0 || inUse < limits.MaxOpen;
}

Pool::Place Pool::TakeFreePlace() {
  inUse++;
  if (idle.empty()) {
    return nullptr;
  }
  Place place = std::move(idle.back());
  idle.pop_back();
  return place;
}

// Serves the waiters in their order, then retires the idle connections that the limits leave no room for.
void Pool::Settle(Leavers& leavers) {
  if (closed) {
    leavers = std::exchange(idle, {});
    return;
  }
  RetireAged(leavers);
  while (!waiters.empty() && HasFreePlace()) {
    Waiter* first = waiters.front();
    waiters.pop_front();
    first->granted = TakeFreePlace();
    first->woken.notify_one();
  }
  const int room = limits.MaxOpen == 0 ? limits.MaxIdle : std::clamp(limits.MaxOpen - inUse, 0, limits.MaxIdle);
  while (std::ssize(idle) > room && clock.Since(idle.front()->IdleSince) >= limits.SurplusIdleTime) {
    leavers.push_back(std::move(idle.front()));
    idle.erase(idle.begin());
    counters.MaxIdleClosed++;
  }
}

void Pool::RetireAged(Leavers& leavers) {
  const Instant now = clock.Monotonic();
  for (Place& place : idle) {
    if (Exceeds(now - place->OpenedAt, limits.MaxLifetime)) {
      counters.MaxLifetimeClosed++;
      leavers.push_back(std::move(place));
    } else if (Exceeds(now - place->IdleSince, limits.MaxIdleTime)) {
      counters.MaxIdleTimeClosed++;
      leavers.push_back(std::move(place));
    }
  }
  std::erase(idle, nullptr);
}

PoolStats Pool::Stats() {
  Leavers leavers;
  const std::lock_guard lock(mutex);
  RetireAged(leavers);
  PoolStats stats = counters;
  stats.MaxOpenConnections = limits.MaxOpen;
  stats.InUse = inUse;
  stats.Idle = static_cast<int>(idle.size());
  stats.OpenConnections = stats.InUse + stats.Idle;
  return stats;
}

void Pool::Close() {
  Leavers leavers;
  const std::lock_guard lock(mutex);
  closed = true;
  Settle(leavers);
  for (Waiter* waiter : waiters) {
    waiter->woken.notify_one();
  }
}

}  // namespace lumeris::sql
