#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "base/context/context.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::sql::sqlite {

/// How long one holder of the database's lock may keep somebody waiting.
inline constexpr Duration BusyTimeout = 5s;

/// Lets the writers of one database take turns in order of arrival. SQLite's own lock has no queue: whoever happens to
/// ask when it is free gets it, which is mostly the one who has just had it. Only for the driver.
class WriterQueue {
 public:
  struct PassOn {
    void operator()(WriterQueue* queue) const { queue->Leave(); }
  };

  /// The next writer's turn comes when this one is destroyed.
  using Turn = std::unique_ptr<WriterQueue, PassOn>;

  explicit WriterQueue(tasks::Clock& clock) : clock(clock) {}

  /// Waits for as long as the queue moves. Fails as busy after waiting `BusyTimeout` for one and the same holder, who
  /// may well be the caller on another connection.
  Result<Turn> Enter(const Context& ctx);

 private:
  struct Waiter {
    std::condition_variable woken;
    bool granted = false;
    bool timedOut = false;
  };

  Result<> Wait(const Context& ctx, std::unique_lock<std::mutex>& lock, Waiter& waiter);
  void Leave();

  tasks::Clock& clock;
  std::mutex mutex;
  bool held = false;
  Instant lastHandOver = Instant::min();
  std::deque<Waiter*> waiters;
};

}  // namespace lumeris::sql::sqlite
