#pragma once

#include <memory>

#include "base/tasks/source.h"

namespace lumeris::tasks {

/// A lock that may be held across slow work, such as a query: unlike with `std::mutex`, the wait for it ends with the
/// waiter's context.
///
///   const auto lock = TRY(mutex.Lock(ctx));
class Mutex final : private Source {
 public:
  struct Unlock {
    void operator()(Mutex* held) const;
  };

  /// Holds the mutex while it lives.
  using Guard = std::unique_ptr<Mutex, Unlock>;

  Result<Guard> Lock(const Context& ctx);

 private:
  bool IsReady() const override { return !locked; }

  bool locked = false;
};

}  // namespace lumeris::tasks
