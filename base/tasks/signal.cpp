/*
 * Keeps one flag that is set under the source's lock and never cleared, so whoever waits later
 * finds it already set.
 */
#include "base/tasks/signal.h"

namespace lumeris::tasks {

void Signal::Set() {
  const std::lock_guard lock(mutex);
  set = true;
  Changed();
}

bool Signal::IsSet() const {
  const std::lock_guard lock(mutex);
  return set;
}

Result<> Signal::Wait(const Context& ctx) const {
  std::unique_lock lock(mutex);
  return Await(ctx, lock, [this] { return set; });
}

}  // namespace lumeris::tasks
