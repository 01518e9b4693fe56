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
    : ticks(clock, interval), interval(interval), gauges(gauges) {
  gauges.IntervalSeconds.Set(std::chrono::duration<double>(interval).count());
  gauges.NextTickTime.Set(UnixSeconds(ticks.Next()));
  logger.Info("starting", "first_tick", ticks.Next());
}

Ticker::~Ticker() {
  logger.Info("stopped", "last_tick", ticks.Next() - interval);
}

Result<Time> Ticker::Wait(const Context& ctx) {
  const Time tick = TRY(ticks.Wait(ctx));
  gauges.LastTickTime.Set(UnixSeconds(tick));
  gauges.NextTickTime.Set(UnixSeconds(tick + interval));
  return tick;
}

}  // namespace lumeris::alerting
