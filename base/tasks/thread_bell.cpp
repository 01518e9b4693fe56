/*
 * Makes a bell at a thread's first call and keeps it until that thread ends, so the pointer must
 * not outlive the thread; after a failure the next call tries again.
 */
#include "base/tasks/thread_bell.h"

#include <optional>

namespace lumeris::tasks {

Result<const os::Bell*> ThreadBell() {
  thread_local std::optional<os::Bell> bell;
  if (!bell) {
    bell = TRY(os::Bell::Make());
  }
  return &*bell;
}

}  // namespace lumeris::tasks
