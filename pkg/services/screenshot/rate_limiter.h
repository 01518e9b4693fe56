#pragma once

#include <functional>
#include <variant>

#include "base/tasks/queue.h"
#include "pkg/services/screenshot/screenshot.h"

namespace lumeris::screenshot {

/// Lets few screenshots be taken at once; the others wait their turn. Safe to use from any thread.
class TokenRateLimiter {
 public:
  explicit TokenRateLimiter(size_t maxConcurrent) : tokens(maxConcurrent) {}

  /// Fails without calling `take` when the context ends first.
  Result<Screenshot> Do(const Context& ctx, const std::function<Result<Screenshot>(const Context&)>& take) {
    TRY(tokens.Send(ctx, {}));
    const struct Return {
      tasks::Queue<std::monostate>& tokens;
      ~Return() { tokens.Poll(); }
    } atTheEnd{tokens};
    return take(ctx);
  }

 private:
  tasks::Queue<std::monostate> tokens;  ///< One for each screenshot that is being taken.
};

}  // namespace lumeris::screenshot
