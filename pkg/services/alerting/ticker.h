#pragma once

#include <optional>

#include "base/tasks/aligned_ticker.h"
#include "pkg/services/alerting/metrics/ticker.h"

namespace lumeris::alerting {

/// The ticks of a scheduler of alert rules: those of a `tasks::AlignedTicker`, with gauges. They also begin anew when
/// more than an hour of them is overdue. Logs when they begin, end or begin anew. For one task at a time.
class Ticker {
 public:
  /// `interval` must be positive.
  Ticker(tasks::Clock& clock, Duration interval, metrics::Ticker& gauges);
  Ticker(const Ticker&) = delete;
  Ticker& operator=(const Ticker&) = delete;
  ~Ticker();

  /// Takes the next tick, waiting if need be, and returns the time at which it was due. Fails when the context ends.
  Result<Time> Wait(const Context& ctx);

 private:
  tasks::Clock& clock;
  const Duration interval;
  std::optional<tasks::AlignedTicker> ticks;
  Time next;
  metrics::Ticker& gauges;
};

}  // namespace lumeris::alerting
