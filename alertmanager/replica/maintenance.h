#pragma once

#include <atomic>
#include <functional>

#include "base/logging/logger.h"
#include "base/tasks/sleeper.h"

namespace lumeris::alertmanager::replica {

/// Writes snapshots of a state: every so often, after changes (debounced), and once more at the end.
class Maintenance {
 public:
  /// Returns the size of what it wrote, in bytes.
  using Work = std::function<Result<size_t>(const Context&)>;

  /// The work follows a change after `delay`, and takes all changes together that have come by then. Before it is done
  /// again, there is a pause of twenty times as long as the shorter of its last two runs took, but of `longestPause` at
  /// most. The references must outlive it. Failures are logged at level `failures`.
  Maintenance(const logging::Logger& logger, logging::Level failures, Duration delay, tasks::Clock& clock,
              Duration longestPause = 0s)
      : logger(logger), failures(failures), delay(delay), longestPause(longestPause), clock(clock) {}

  /// To be called once. Destroying it ends the work without a last time.
  void Start(Duration interval, Work work);

  /// Says that something is different from now on. Never waits, and may be called from any thread and under locks. Does
  /// nothing before the start.
  void NoteChange();

  /// Ends what is being done, does it a last time with this context, and returns when that is over. Does nothing if it
  /// was never started.
  void Stop(const Context& ctx);

 private:
  void RunNow(const Context& ctx);
  Result<> Run(const Context& ctx);

  const logging::Logger& logger;
  const logging::Level failures;
  const Duration delay;
  const Duration longestPause;
  tasks::Clock& clock;
  Duration interval{};
  Work work;
  Duration lastRun{};
  Instant pauseEnd{};
  std::atomic<bool> awaitsRun = true;  ///< Whether a run is due that will see new changes. True before the start, too.
  tasks::Sleeper sleeper{clock, [this](const Context& ctx) { RunNow(ctx); }};
};

}  // namespace lumeris::alertmanager::replica
