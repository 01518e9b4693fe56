#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "base/context/context.h"

namespace lumeris::tasks {

/// A `Mutex` that many can hold together, as long as nobody needs it alone. It lets those who do in first, so a steady
/// stream of the others keeps nobody out. Who holds it must not ask for it again.
class SharedMutex {
 public:
  struct Unlock {
    void operator()(SharedMutex* held) const;
  };

  /// Holds the mutex while it lives.
  using Guard = std::unique_ptr<SharedMutex, Unlock>;

  Result<Guard> Lock(const Context& ctx);
  Result<Guard> LockShared(const Context& ctx);

 private:
  std::mutex mutex;
  std::condition_variable changed;
  bool locked = false;
  int sharers = 0;
  int waitingToBeAlone = 0;
};

}  // namespace lumeris::tasks
