#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/sql/registry.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"

/// The inside of `DB`. Only for the .cpp files of base/sql.
namespace lumeris::sql {

/// A driver's connection with what the access layer keeps beside it.
struct PooledConnection {
  struct Prepared {
    std::weak_ptr<const std::string> Text;  ///< Expires with the caller's `Stmt`.
    std::unique_ptr<driver::Statement> Statement;
  };

  /// Whether a statement can start.
  Result<> CheckReady() const;
  Result<> CloseCursor();
  /// Prepares the text unless this connection already has.
  Result<driver::Statement*> StatementFor(const Context& ctx, const std::shared_ptr<const std::string>& text);
  void ForgetUnusedStatements();
  Result<> ClearSession(const Context& ctx);

  // In this order, so that the connection is destroyed last.
  std::unique_ptr<driver::Connection> Driver;
  std::vector<Prepared> Statements;
  std::unique_ptr<driver::Cursor> Cursor;

  Instant OpenedAt;
  Instant IdleSince;
  std::thread::id LastUser;
  bool Spoilt = false;  ///< It may still be inside a transaction, so nobody else must get it.
};

class Pool : public std::enable_shared_from_this<Pool> {
 public:
  /// 0 is no limit, except for `MaxIdle` and `SurplusIdleTime`.
  struct Limits {
    int MaxOpen = 0;
    int MaxOpening = 0;  ///< See `DB::SetMaxOpening`.
    int MaxIdle = 2;
    Duration SurplusIdleTime{};
    Duration MaxLifetime{};
    Duration MaxIdleTime{};
  };

  Pool(std::unique_ptr<driver::Connector> connector, std::shared_ptr<Hooks> hooks, tasks::Clock& clock);

  /// The connection returns to the pool when its last holder lets go of it.
  Result<std::shared_ptr<PooledConnection>> Acquire(const Context& ctx);

  template <class T>
  void SetLimit(T Limits::* limit, T value) {
    Discarded discarded;
    const std::lock_guard lock(mutex);
    limits.*limit = std::max(value, T{});
    nextRetirement = Instant::min();
    Settle(clock.Monotonic(), discarded);
  }

  void SetClearsSessions(bool clears) { clearsSessions = clears; }

  PoolStats Stats();
  void Close();

  Hooks* GetHooks() const { return hooks.get(); }
  const Zone& TimeZone() const { return connector->TimeZone(); }

 private:
  /// One of the `MaxOpen` places, with its connection; null when the holder has yet to connect.
  using Place = std::unique_ptr<PooledConnection>;
  /// Connections to destroy once the lock is released; declared before the lock for that reason.
  using Discarded = std::vector<Place>;

  struct Waiter {
    std::condition_variable woken;
    std::optional<Place> granted;
  };

  Result<std::unique_ptr<driver::Connection>> Connect(const Context& ctx) const;
  /// A place whose connection is ready.
  Result<Place> TakeConnected(const Context& ctx);
  Result<Place> TakePlace(const Context& ctx, Instant now);
  Result<Place> WaitForPlace(const Context& ctx, std::unique_lock<std::mutex>& lock);
  void GiveBack(Place place);
  bool ExpectCleared();
  void ClearInBackground(Place place);
  void PutBack(Place place, bool wasClearing);
  void Sweep();
  void NoteLoss();
  void NoteOpening(const Context& ctx, const Result<>& outcome);
  bool HoldsConnections(bool orSoonWill);

  // With the lock held.
  /// Whether one who wants a place can have it now. `callers` counts him and all who wait before him.
  bool HasFreePlace(Instant now, int64_t callers) const;
  bool HasEnoughOpenings(Instant now) const;
  Place TakeFreePlace(Instant now);
  void StartOpening(Instant now);
  void AwaitOpening(Instant now);
  void ExpectOpening(Instant now);
  void HoldOpenings(Instant now);
  void Settle(Instant now, Discarded& discarded);
  void RetireDue(Instant now, Discarded& discarded);
  void RetireAged(Instant now, Discarded& discarded);
  void RetireSurplus(Instant now, Discarded& discarded);
  Instant EndOfLife(const PooledConnection& connection) const;
  Instant EndOfSurplus() const;
  void ExpectRetirement(Instant due);

  const std::unique_ptr<driver::Connector> connector;
  const std::shared_ptr<Hooks> hooks;
  tasks::Clock& clock;

  std::mutex mutex;
  Limits limits;
  bool closed = false;
  int inUse = 0;
  int opening = 0;          ///< Those in use whose holders have yet to connect.
  int clearing = 0;         ///< Those in use whose sessions are being cleared.
  std::vector<Place> idle;  // The one used last is at the end.
  std::deque<Waiter*> waiters;
  PoolStats counters;

  // Set while the server has no connection to spare: from then on one caller may try to open another.
  std::optional<Instant> nextOpening;
  // Each makes `MaxOpening` void. Openings may hang for long after the server is back, if their packets were lost.
  bool openingsFail = false;
  Instant openingsHangAt;  ///< Unless one ends before.
  Instant usersLingerAt;   ///< Unless a connection comes free before.
  // No idle connection and no opening is due before then, so that taking and giving back need not look at them all.
  Instant nextRetirement = Never;
  // For a pool that nobody calls. Closing a connection may take a while, which a timer's callback must not.
  tasks::Group sweeps{{}, tasks::Group::OnFailure::KeepGoing};
  tasks::Timer sweepTimer{clock, [this] { Sweep(); }};

  std::atomic<bool> clearsSessions = false;
  tasks::Group clearings{{}, tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::sql
