#include "base/sql/sqlite/writer_queue.h"

#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::sql::sqlite {

Result<WriterQueue::Turn> WriterQueue::Enter(const Context& ctx) {
  Waiter waiter;
  // Declared before the lock, which its callback takes.
  tasks::Timer timeout(clock, [&] {
    const std::lock_guard lock(mutex);
    if (const Instant due = lastHandOver + BusyTimeout; clock.Monotonic() < due) {
      timeout.SetAt(due);
    } else {
      waiter.timedOut = true;
      waiter.woken.notify_one();
    }
  });
  std::unique_lock lock(mutex);
  if (std::exchange(held, true)) {
    timeout.Set(BusyTimeout);
    TRY(Wait(ctx, lock, waiter));
  }
  return Turn(this);
}

Result<> WriterQueue::Wait(const Context& ctx, std::unique_lock<std::mutex>& lock, Waiter& waiter) {
  waiters.push_back(&waiter);
  const Result<> waited = tasks::WaitUntil(ctx, lock, waiter.woken, [&] { return waiter.granted || waiter.timedOut; });
  if (waiter.granted) {
    return {};
  }
  std::erase(waiters, &waiter);
  TRY(waited);
  return errors::Of(EngineError{Busy, Busy, "database is locked"});
}

// The turn goes straight to the first in line, so that nobody can slip in while that one wakes up.
void WriterQueue::Leave() {
  const std::lock_guard lock(mutex);
  held = !waiters.empty();
  if (held) {
    lastHandOver = clock.Monotonic();
    waiters.front()->granted = true;
    waiters.front()->woken.notify_one();
    waiters.pop_front();
  }
}

}  // namespace lumeris::sql::sqlite
