#pragma once

#include <variant>

#include "base/tasks/queue.h"

namespace lumeris::tasks {

/// Like `std::counting_semaphore`, but a wait ends with its context, and whoever came first is admitted first.
class Semaphore {
 public:
  explicit Semaphore(size_t count) : acquired(count) {}

  Result<> Acquire(const Context& ctx) { return acquired.Send(ctx, {}); }
  bool TryAcquire() { return acquired.Offer({}); }
  void Release() { acquired.Poll(); }

 private:
  Queue<std::monostate> acquired;
};

}  // namespace lumeris::tasks
