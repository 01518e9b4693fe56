#pragma once

#include <functional>

#include "base/tasks/semaphore.h"
#include "pkg/services/screenshot/screenshot.h"

namespace lumeris::screenshot {

/// Lets few screenshots be taken at once; the others wait their turn. Safe to use from any thread.
class TokenRateLimiter {
 public:
  explicit TokenRateLimiter(size_t maxConcurrent) : tokens(maxConcurrent) {}

  /// Fails without calling `take` when the context ends first.
  Result<Screenshot> Do(const Context& ctx, const std::function<Result<Screenshot>(const Context&)>& take) {
    TRY(tokens.Acquire(ctx));
    const struct Return {
      tasks::Semaphore& tokens;
      ~Return() { tokens.Release(); }
    } atTheEnd{tokens};
    return take(ctx);
  }

 private:
  tasks::Semaphore tokens;
};

}  // namespace lumeris::screenshot
