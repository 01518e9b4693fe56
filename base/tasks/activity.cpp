/*
 * Tells registered observers when an activity begins and ends. They form a linked list through
 * their own `next`, newest first, and join without a lock.
 */
#include "base/tasks/activity.h"

#include <cerrno>

#include "base/tasks/clock.h"

namespace lumeris::tasks {

void Activity::Observe(ActivityObserver& observer) {
  observer.next = observers;
  // A failed exchange loads the current head into `next`, so the retry links to it.
  while (!observers.compare_exchange_weak(observer.next, &observer)) {
  }
}

void Activity::Begin() {
  // Observers may change errno, which the surrounding code may still need.
  const int lastError = errno;
  start = Clock::System().Monotonic();
  for (ActivityObserver* observer = observers; observer != nullptr; observer = observer->next) {
    observer->Began(*this);
  }
  errno = lastError;
}

void Activity::End() const {
  const int lastError = errno;
  const Instant end = Clock::System().Monotonic();
  for (ActivityObserver* observer = observers; observer != nullptr; observer = observer->next) {
    observer->Ended(*this, end);
  }
  errno = lastError;
}

}  // namespace lumeris::tasks
