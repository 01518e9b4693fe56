#include "base/tasks/mutex.h"

namespace lumeris::tasks {

Result<Mutex::Guard> Mutex::Lock(const Context& ctx) {
  std::unique_lock lock(mutex);
  TRY(Await(ctx, lock, [this] { return IsReady(); }));
  locked = true;
  return Guard(this);
}

void Mutex::Unlock::operator()(Mutex* held) const {
  const std::lock_guard lock(held->mutex);
  held->locked = false;
  held->Changed();
}

}  // namespace lumeris::tasks
