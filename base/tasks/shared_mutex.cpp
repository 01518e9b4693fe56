/*
 * Both ways in wait on one condition variable until the flag and the counts allow entry, and
 * destroying the guard takes that one entry back.
 */
#include "base/tasks/shared_mutex.h"

#include <utility>

#include "base/tasks/wait.h"

namespace lumeris::tasks {

Result<SharedMutex::Guard> SharedMutex::Lock(const Context& ctx) {
  std::unique_lock lock(mutex);
  ++waitingToBeAlone;
  const Result<> waited = WaitUntil(ctx, lock, changed, [this] { return !locked && sharers == 0; });
  --waitingToBeAlone;
  if (!waited) {
    // Sharers may be held back by this waiter's count alone, so its withdrawal has to wake them.
    changed.notify_all();
    return waited.Err();
  }
  locked = true;
  return Guard(this);
}

Result<SharedMutex::Guard> SharedMutex::LockShared(const Context& ctx) {
  std::unique_lock lock(mutex);
  TRY(WaitUntil(ctx, lock, changed, [this] { return !locked && waitingToBeAlone == 0; }));
  ++sharers;
  return Guard(this);
}

void SharedMutex::Unlock::operator()(SharedMutex* held) const {
  const std::lock_guard lock(held->mutex);
  // `locked` and a positive `sharers` exclude each other, so a flag that was already false means
  // that a sharer leaves.
  if (!std::exchange(held->locked, false)) {
    --held->sharers;
  }
  held->changed.notify_all();
}

}  // namespace lumeris::tasks
