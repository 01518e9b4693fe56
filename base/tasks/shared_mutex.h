#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "base/context/context.h"

namespace lumeris::tasks {

/// A `Mutex` that either one task holds alone (`Lock`) or many share (`LockShared`). `Lock` goes first, so a steady
/// stream of sharers can't keep it waiting. Who holds the mutex must not ask for it again.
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
