#include "alertmanager/replica/maintenance.h"

#include <algorithm>

namespace lumeris::alertmanager::replica {
namespace {

/// After a failure. What has changed still waits to be written.
constexpr Duration RetryInterval = 20s;

/// A pause is so many times as long as the work takes.
constexpr int PauseFactor = 20;

}  // namespace

void Maintenance::Start(Duration every, Work given) {
  if (every <= 0s) {
    errors::Fail("maintenance interval must not be 0");
  }
  interval = every;
  work = std::move(given);
  sleeper.WakeAfter(interval);
  awaitsRun = false;
}

void Maintenance::NoteChange() {
  if (!awaitsRun.exchange(true)) {
    sleeper.WakeAfter(delay);
  }
}

void Maintenance::Stop(const Context& ctx) {
  sleeper.Stop();
  if (work) {
    if (const Result<> outcome = Run(ctx); !outcome) {
      logger.Log(failures, "Creating shutdown snapshot failed", "err", outcome.Err());
    }
  }
}

void Maintenance::RunNow(const Context& ctx) {
  if (clock.Monotonic() < pauseEnd) {
    sleeper.WakeAt(pauseEnd);
    return;
  }
  // In this order: a change that comes from here on either sets the timer anew, or is seen by the work.
  sleeper.WakeAfter(interval);
  awaitsRun = false;
  if (const Result<> outcome = Run(ctx); !outcome && !ctx.IsDone()) {
    sleeper.WakeAfter(std::min(interval, RetryInterval));
    if (awaitsRun) {
      sleeper.WakeAfter(delay);  // A change has come meanwhile, and its timer may just have been replaced.
    }
    logger.Log(failures, "Running maintenance failed", "err", outcome.Err());
  }
}

Result<> Maintenance::Run(const Context& ctx) {
  const Instant start = clock.Monotonic();
  logger.Debug("Running maintenance");
  const Result<size_t> size = work(ctx);
  const Instant end = clock.Monotonic();
  const Duration took = end - start;
  // One long run may be a hang of the database. A pause after it would spare nobody, and leave new changes to a crash.
  pauseEnd = end + std::min(PauseFactor * std::min(took, lastRun), longestPause);
  lastRun = took;
  logger.Debug("Maintenance done", "duration", took, "size", size.Or(0));
  return size.Status();
}

}  // namespace lumeris::alertmanager::replica
