#pragma once

#include <optional>

#include "base/tasks/clock.h"
#include "base/tasks/source.h"
#include "base/time/time.h"

namespace lumeris::tasks {

/// Ticks whenever the time of day is a whole multiple of its interval since the Unix epoch: with ten seconds at
/// 12:00:00, 12:00:10 and so on. No tick is dropped. Who comes late, or finds the clock set forward, takes all that
/// were due, one after the other. When the clock is set back by more than the interval, it begins anew from there.
class AlignedTicker final : public Source {
 public:
  /// `interval` must be positive. The first tick comes after now, even if now is a multiple.
  AlignedTicker(Clock& clock, Duration interval);

  /// Takes the next tick, waiting if need be, and returns the time at which it was due. Fails when the context ends.
  Result<Time> Wait(const Context& ctx);

  /// Takes the next tick only if it is due.
  std::optional<Time> Poll();

  /// When the next tick to be taken is due, or was.
  Time Next() const;

 private:
  bool IsReady() const override { return due || next <= clock.Now(); }
  Time FirstTick() const;
  void AwaitNext();
  Time Take();

  Clock& clock;
  const Duration interval;
  Time next;
  bool due = false;  ///< Stays so when the clock is set back before the tick is taken.
  Timer timer;
};

}  // namespace lumeris::tasks
