#include "pkg/services/alerting/ticker.h"

#include "pkg/infra/log/log.h"

namespace lumeris::alerting {
namespace {

const log::Logger logger = log::New("ticker");

double UnixSeconds(const Time& time) {
  return static_cast<double>(time.UnixNano()) / 1e9;
}

}  // namespace

Ticker::Ticker(tasks::Clock& clock, Duration interval, metrics::Ticker& gauges)
    : ticks(clock, interval), interval(interval), next(ticks.Next()), gauges(gauges) {
  gauges.IntervalSeconds.Set(std::chrono::duration<double>(interval).count());
  gauges.NextTickTime.Set(UnixSeconds(next));
  logger.Info("starting", "first_tick", next);
}

Ticker::~Ticker() {
  logger.Info("stopped", "last_tick", next - interval);
}

Result<Time> Ticker::Wait(const Context& ctx) {
  const Time tick = TRY(ticks.Wait(ctx));
  if (tick != next) {
    logger.Warn("starting anew, because the clock was set back", "first_tick", tick, "expected_tick", next);
  }
  next = tick + interval;
  gauges.LastTickTime.Set(UnixSeconds(tick));
  gauges.NextTickTime.Set(UnixSeconds(next));
  return tick;
}

}  // namespace lumeris::alerting
