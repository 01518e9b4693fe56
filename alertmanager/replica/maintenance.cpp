#include "alertmanager/replica/maintenance.h"

namespace lumeris::alertmanager::replica {

void Maintenance::Start(Duration every, Work given) {
  if (every <= 0s) {
    errors::Fail("maintenance interval must not be 0");
  }
  interval = every;
  work = std::move(given);
  sleeper.WakeAfter(interval);
}

void Maintenance::Stop(const Context& ctx) {
  sleeper.Stop();
  if (work) {
    if (const Result<> outcome = Run(ctx); !outcome) {
      logger.Log(failures, "Creating shutdown snapshot failed", "err", outcome.Err());
    }
  }
}

Result<> Maintenance::Run(const Context& ctx) {
  const Instant start = clock.Monotonic();
  logger.Debug("Running maintenance");
  const Result<size_t> size = work(ctx);
  logger.Debug("Maintenance done", "duration", clock.Since(start), "size", size.Or(0));
  return size.Status();
}

}  // namespace lumeris::alertmanager::replica
