/*
 * Times a scope from construction to destruction, so early returns and failures are measured too;
 * a copy would observe the same span twice.
 */
#pragma once

#include "base/prom/metrics.h"
#include "base/tasks/clock.h"

namespace lumeris::accesscontrol {

/// Observes, in seconds, how long it has lived.
class Stopwatch {
 public:
  Stopwatch(const tasks::Clock& clock, prom::Histogram& histogram) : clock(clock), histogram(histogram) {}
  Stopwatch(const Stopwatch&) = delete;
  Stopwatch& operator=(const Stopwatch&) = delete;
  // Dividing by 1.0s keeps fractions: 250ms becomes 0.25.
  ~Stopwatch() { histogram.Observe(clock.Since(start) / 1.0s); }

 private:
  const tasks::Clock& clock;
  prom::Histogram& histogram;
  const Instant start = clock.Monotonic();
};

}  // namespace lumeris::accesscontrol
