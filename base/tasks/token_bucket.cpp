#include "base/tasks/token_bucket.h"

#include <algorithm>

#include "base/tasks/clock.h"

namespace lumeris::tasks {

TokenBucket::TokenBucket(Clock& clock, double tokensPerSecond, double capacity)
    : clock(clock),
      tokensPerSecond(tokensPerSecond),
      capacity(capacity),
      tokens(capacity),
      refilled(clock.Monotonic()) {}

bool TokenBucket::Take() {
  const std::lock_guard lock(mutex);
  const Instant now = clock.Monotonic();
  tokens = std::min(capacity, tokens + tokensPerSecond * std::chrono::duration<double>(now - refilled).count());
  refilled = now;
  if (tokens < 1) {
    return false;
  }
  --tokens;
  return true;
}

}  // namespace lumeris::tasks
