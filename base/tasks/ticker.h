#pragma once

#include "base/tasks/clock.h"
#include "base/tasks/source.h"

namespace lumeris::tasks {

/// Ticks once every period, the first time one period after it was made.
///
///   tasks::Ticker ticker(clock, 10min);
///   while (ticker.Wait(ctx)) {
///     CleanUp(ctx);
///   }
///   return ctx.Check();
class Ticker final : public Source {
 public:
  /// What happens to the ticks that come while the consumer is busy.
  enum class LateTicks { CollapseIntoOne, CatchUp };

  /// `period` must be positive.
  Ticker(Clock& clock, Duration period, LateTicks lateTicks = LateTicks::CollapseIntoOne);

  /// Takes the next tick, waiting if need be, and returns the time at which it was due. Fails when the context ends.
  Result<Instant> Wait(const Context& ctx);

  /// Starts afresh with a new period. A tick that was not taken yet is dropped.
  void Reset(Duration newPeriod);

 private:
  bool IsReady() const override { return due <= clock.Monotonic(); }

  Clock& clock;
  const LateTicks lateTicks;
  Duration period;
  Instant due;
  Timer timer;
};

}  // namespace lumeris::tasks
