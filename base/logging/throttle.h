#pragma once

#include <atomic>

#include "base/time/duration.h"

namespace lumeris::logging {

/// Keeps a trouble that strikes thousands of times a second from flooding the log. Safe to use from any thread.
class Throttle {
 public:
  /// True the first time, and then once in ten seconds at most.
  bool Admits(Instant now = std::chrono::steady_clock::now()) {
    Instant due = next.load();
    return now >= due && next.compare_exchange_strong(due, now + 10s);
  }

 private:
  std::atomic<Instant> next = Instant::min();
};

}  // namespace lumeris::logging
