#include "pkg/services/alerting/ticker.h"

#include "pkg/infra/log/log.h"

namespace lumeris::alerting {
namespace {

const log::Logger logger = log::New("ticker");

/// A clock that is set forward by a year, as on a machine that starts without one, would have its rules evaluated for
/// hours as of times that nobody asks about.
constexpr Duration MaxOverdue = 1h;

double UnixSeconds(const Time& time) {
  return static_cast<double>(time.UnixNano()) / 1e9;
}

}  // namespace

Ticker::Ticker(tasks::Clock& clock, Duration interval, metrics::Ticker& gauges)
    : clock(clock), interval(interval), gauges(gauges) {
  ticks.emplace(clock, interval);
  next = ticks->Next();
  gauges.IntervalSeconds.Set(std::chrono::duration<double>(interval).count());
  gauges.NextTickTime.Set(UnixSeconds(next));
  logger.Info("starting", "first_tick", next);
}

Ticker::~Ticker() {
  logger.Info("stopped", "last_tick", next - interval);
}

Result<Time> Ticker::Wait(const Context& ctx) {
  Time tick = TRY(ticks->Wait(ctx));
  if (clock.Now() - tick > MaxOverdue) {
    ticks.emplace(clock, interval);
    tick = TRY(ticks->Wait(ctx));
  }
  if (tick != next) {
    logger.Warn("starting anew, because the clock was set", "first_tick", tick, "expected_tick", next);
  }
  next = tick + interval;
  gauges.LastTickTime.Set(UnixSeconds(tick));
  gauges.NextTickTime.Set(UnixSeconds(next));
  return tick;
}

}  // namespace lumeris::alerting
