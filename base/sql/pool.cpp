#include "base/sql/pool.h"

#include <utility>

#include "base/tasks/wait.h"

namespace lumeris::sql {
namespace {

/// A connection that has answered this recently is not asked whether it is still there: that costs a system call, and
/// the answer would be as old by the time a statement arrives.
constexpr Duration JustNow = 100us;

/// How long the connections that there are must do, once the server has refused another one.
constexpr Duration ServerFullPause = 1s;

/// Once no opening has ended for this long, they may hang, and `MaxOpening` doesn't count.
constexpr Duration OpeningPatience = 1s;

/// Once no connection has come free for this long, their holders may keep them, as when they wait for a locked table,
/// and `MaxOpening` doesn't count either.
constexpr Duration UsePatience = 500ms;

/// A server that takes longer to clear a session loses the connection.
constexpr Duration ClearTimeout = 5s;

Instant EndOf(Instant start, Duration limit) {
  return limit > Duration::zero() ? tasks::SaturatingAdd(start, limit) : Never;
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

Result<> PooledConnection::ClearSession(const Context& ctx) {
  Statements.clear();
  return Driver->ClearSession(ctx);
}

Pool::Pool(std::unique_ptr<driver::Connector> connector, std::shared_ptr<Hooks> hooks, tasks::Clock& clock)
    : connector(std::move(connector)), hooks(std::move(hooks)), clock(clock) {}

Result<std::shared_ptr<PooledConnection>> Pool::Acquire(const Context& ctx) {
  Result<Place> place = TakeConnected(ctx);
  for (bool isFirst = true; place.Is(ErrServerFull) && HoldsConnections(isFirst); isFirst = false) {
    place = TakeConnected(ctx);
  }
  TRY(place.Status());
  return std::shared_ptr<PooledConnection>(
      place->release(), [pool = shared_from_this()](PooledConnection* used) { pool->GiveBack(Place(used)); });
}

Result<std::unique_ptr<driver::Connection>> Pool::Connect(const Context& ctx) const {
  auto connection = TRY(connector->Connect(ctx));
  if (clearsSessions) {
    TRY(connection->RememberSession(ctx));
  }
  return connection;
}

Result<Pool::Place> Pool::TakeConnected(const Context& ctx) {
  TRY(ctx.Check());
  const Instant now = clock.Monotonic();
  Place place = TRY(TakePlace(ctx, now));
  if (place) {
    const bool isTrusted = now - place->IdleSince < JustNow;
    if ((isTrusted || place->Driver->IsStillConnected()) && place->Driver->ResetSession(ctx)) {
      return place;
    }
    place.reset();
    NoteLoss();
  }
  auto connected = Connect(ctx);
  NoteOpening(ctx, connected.Status());
  TRY(connected.Status());
  place = std::make_unique<PooledConnection>();
  place->Driver = std::move(*connected);
  place->OpenedAt = clock.Monotonic();
  return place;
}

Result<Pool::Place> Pool::TakePlace(const Context& ctx, Instant now) {
  Discarded discarded;
  std::unique_lock lock(mutex);
  if (closed) {
    return ErrClosed;
  }
  RetireDue(now, discarded);
  if (HasFreePlace(now, std::ssize(waiters) + 1)) {
    return TakeFreePlace(now);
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
  place->ForgetUnusedStatements();
  if (place->Spoilt || place->Driver->IsBroken() || place->Driver->HasOpenTransaction()) {
    place.reset();
  } else {
    place->LastUser = std::this_thread::get_id();
  }
  if (place && clearsSessions) {
    if (ExpectCleared()) {
      ClearInBackground(std::move(place));
      return;
    }
    place.reset();
  }
  PutBack(std::move(place), false);
}

/// Returns false for a connection that would be closed as soon as it is cleared.
bool Pool::ExpectCleared() {
  const std::lock_guard lock(mutex);
  if (closed) {
    return false;
  }
  if (waiters.empty() && limits.SurplusIdleTime == 0s && std::ssize(idle) + clearing >= limits.MaxIdle) {
    counters.MaxIdleClosed++;
    return false;
  }
  clearing++;
  return true;
}

void Pool::ClearInBackground(Place place) {
  const bool started = clearings.Start([this, place = std::move(place)](const Context& ctx) mutable -> Result<> {
    if (!place->ClearSession(ctx.WithTimeout(ClearTimeout))) {
      place.reset();
    }
    PutBack(std::move(place), true);
    return {};
  });
  if (!started) {
    PutBack(nullptr, true);
  }
}

void Pool::PutBack(Place place, bool wasClearing) {
  const Instant now = clock.Monotonic();
  Discarded discarded;
  const std::lock_guard lock(mutex);
  inUse--;
  clearing -= wasClearing ? 1 : 0;
  if (place) {
    place->IdleSince = now;
    ExpectRetirement(EndOfLife(*place));
    idle.push_back(std::move(place));
  }
  Settle(now, discarded);
}

void Pool::Sweep() {
  sweeps.Start([this](const Context&) -> Result<> {
    Discarded discarded;
    const std::lock_guard lock(mutex);
    Settle(clock.Monotonic(), discarded);
    return {};
  });
}

/// The holder of a broken connection opens another one in its place.
void Pool::NoteLoss() {
  const Instant now = clock.Monotonic();
  Discarded discarded;
  const std::lock_guard lock(mutex);
  StartOpening(now);
  Settle(now, discarded);
}

void Pool::NoteOpening(const Context& ctx, const Result<>& outcome) {
  const Instant now = clock.Monotonic();
  Discarded discarded;
  const std::lock_guard lock(mutex);
  opening--;
  if (!outcome) {
    inUse--;
  }
  if (outcome.Is(ErrServerFull)) {
    HoldOpenings(now);
  } else if (nextOpening) {
    nextOpening = waiters.empty() ? std::nullopt : std::optional(now);
  }
  // An opening that its caller has given up tells nothing about the server.
  if (outcome || !ctx.IsDone()) {
    AwaitOpening(now);
    if (!outcome.Is(ErrServerFull)) {
      openingsFail = !outcome.Ok();
    }
  }
  Settle(now, discarded);
}

bool Pool::HoldsConnections(bool orSoonWill) {
  const std::lock_guard lock(mutex);
  return !idle.empty() || inUse > (orSoonWill ? 0 : opening);
}

bool Pool::HasFreePlace(Instant now, int64_t callers) const {
  if (limits.MaxOpen != 0 && inUse >= limits.MaxOpen) {
    return false;
  }
  if (idle.empty() && clearing >= callers) {
    return false;  // A connection that is being cleared is ready sooner than a new one.
  }
  // Where there is no connection to wait for, only a new one can help.
  return !idle.empty() || inUse == 0 || ((!nextOpening || now >= *nextOpening) && !HasEnoughOpenings(now));
}

bool Pool::HasEnoughOpenings(Instant now) const {
  return limits.MaxOpening != 0 && opening >= limits.MaxOpening && inUse > opening && !openingsFail &&
         now < std::min(openingsHangAt, usersLingerAt);
}

void Pool::StartOpening(Instant now) {
  if (opening++ == 0) {
    AwaitOpening(now);
  }
}

void Pool::AwaitOpening(Instant now) {
  openingsHangAt = now + OpeningPatience;
  ExpectOpening(now);
}

void Pool::ExpectOpening(Instant now) {
  const Instant due = std::min(openingsHangAt, usersLingerAt);
  if (limits.MaxOpening != 0 && opening > 0 && due > now) {
    ExpectRetirement(due);
  }
}

void Pool::HoldOpenings(Instant now) {
  nextOpening = now + ServerFullPause;
  ExpectRetirement(*nextOpening);
}

// The connection that this thread has used last, whose memory, and whose end in a local server, are on its processor.
// Otherwise the one that anybody has used last, so that those which are not needed stay idle and can go.
Pool::Place Pool::TakeFreePlace(Instant now) {
  inUse++;
  if (idle.empty()) {
    StartOpening(now);
    if (nextOpening) {
      HoldOpenings(now);
    }
    return nullptr;
  }
  auto chosen = std::find_if(idle.rbegin(), idle.rend(),
                             [](const Place& place) { return place->LastUser == std::this_thread::get_id(); });
  if (chosen == idle.rend()) {
    chosen = idle.rbegin();
  }
  Place place = std::move(*chosen);
  idle.erase(std::next(chosen).base());
  usersLingerAt = now + UsePatience;
  ExpectOpening(now);
  return place;
}

// Serves the waiters in their order, then retires the idle connections that the limits leave no room for.
void Pool::Settle(Instant now, Discarded& discarded) {
  if (closed) {
    discarded = std::exchange(idle, {});
    return;
  }
  if (!waiters.empty()) {
    RetireAged(now, discarded);
  }
  while (!waiters.empty() && HasFreePlace(now, std::ssize(waiters))) {
    Waiter* first = waiters.front();
    waiters.pop_front();
    first->granted = TakeFreePlace(now);
    first->woken.notify_one();
  }
  RetireSurplus(now, discarded);
  ExpectRetirement(EndOfSurplus());
  RetireDue(now, discarded);
}

void Pool::RetireDue(Instant now, Discarded& discarded) {
  if (now < nextRetirement) {
    return;
  }
  RetireAged(now, discarded);
  RetireSurplus(now, discarded);
  nextRetirement = Never;
  ExpectRetirement(EndOfSurplus());
  for (const Place& place : idle) {
    ExpectRetirement(EndOfLife(*place));
  }
  if (nextOpening && *nextOpening > now) {
    ExpectRetirement(*nextOpening);
  }
  ExpectOpening(now);
}

void Pool::RetireAged(Instant now, Discarded& discarded) {
  for (Place& place : idle) {
    if (now >= EndOfLife(*place)) {
      (now >= EndOf(place->OpenedAt, limits.MaxLifetime) ? counters.MaxLifetimeClosed : counters.MaxIdleTimeClosed)++;
      discarded.push_back(std::move(place));
    }
  }
  std::erase(idle, nullptr);
}

void Pool::RetireSurplus(Instant now, Discarded& discarded) {
  while (now >= EndOfSurplus()) {
    discarded.push_back(std::move(idle.front()));
    idle.erase(idle.begin());
    counters.MaxIdleClosed++;
  }
}

Instant Pool::EndOfLife(const PooledConnection& connection) const {
  return std::min(EndOf(connection.OpenedAt, limits.MaxLifetime), EndOf(connection.IdleSince, limits.MaxIdleTime));
}

// The time at which the connection that has been idle longest must go, because there are too many.
Instant Pool::EndOfSurplus() const {
  if (!idle.empty() && limits.MaxOpen != 0 && inUse + std::ssize(idle) > limits.MaxOpen) {
    return Instant::min();
  }
  if (std::ssize(idle) <= limits.MaxIdle) {
    return Never;
  }
  return limits.SurplusIdleTime > 0s ? EndOf(idle.front()->IdleSince, limits.SurplusIdleTime) : Instant::min();
}

void Pool::ExpectRetirement(Instant due) {
  if (due < nextRetirement && !closed) {
    nextRetirement = due;
    sweepTimer.SetAt(due);
  }
}

PoolStats Pool::Stats() {
  Discarded discarded;
  const std::lock_guard lock(mutex);
  RetireDue(clock.Monotonic(), discarded);
  PoolStats stats = counters;
  stats.MaxOpenConnections = limits.MaxOpen;
  stats.InUse = inUse;
  stats.Idle = static_cast<int>(idle.size());
  stats.OpenConnections = stats.InUse + stats.Idle;
  return stats;
}

void Pool::Close() {
  Discarded discarded;
  {
    const std::lock_guard lock(mutex);
    closed = true;
    discarded = std::exchange(idle, {});
    for (Waiter* waiter : waiters) {
      waiter->woken.notify_one();
    }
  }
  // One after the other, so that the last connection to an SQLite file knows that it is, and clears the log away.
  sweepTimer.Stop();
  sweeps.Wait().Ignore();
  clearings.Cancel();
  clearings.Wait().Ignore();
}

}  // namespace lumeris::sql
