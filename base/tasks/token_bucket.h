#pragma once

#include <mutex>

#include "base/time/duration.h"

namespace lumeris::tasks {

class Clock;

/// Limits how often something may happen: a bucket of `capacity` tokens, full at first, that refills steadily. Safe to
/// use from any thread.
class TokenBucket {
 public:
  /// `clock` must outlive the bucket.
  TokenBucket(Clock& clock, double tokensPerSecond, double capacity);

  /// Takes a token, or returns false when there is none.
  bool Take();

 private:
  Clock& clock;
  const double tokensPerSecond;
  const double capacity;

  std::mutex mutex;
  double tokens;
  Instant refilled;
};

}  // namespace lumeris::tasks
