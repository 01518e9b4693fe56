#pragma once

#include <functional>

#include "base/logging/logger.h"
#include "base/tasks/sleeper.h"

namespace lumeris::alertmanager::replica {

/// Does the same work every so often, and once more at the end.
class Maintenance {
 public:
  /// Answers the size of what it wrote, in bytes.
  using Work = std::function<Result<size_t>(const Context&)>;

  /// Both must outlive it. Failures are logged at level `failures`.
  Maintenance(const logging::Logger& logger, logging::Level failures, tasks::Clock& clock)
      : logger(logger), failures(failures), clock(clock) {}

  /// To be called once. Destroying it ends the work without a last time.
  void Start(Duration interval, Work work);

  /// Ends what is being done, does it a last time with this context, and returns when that is over. Does nothing if it
  /// was never started.
  void Stop(const Context& ctx);

 private:
  Result<> Run(const Context& ctx);

  const logging::Logger& logger;
  const logging::Level failures;
  tasks::Clock& clock;
  Duration interval{};
  Work work;
  tasks::Sleeper sleeper{clock, [this](const Context& ctx) {
                           sleeper.WakeAfter(interval);
                           if (const Result<> outcome = Run(ctx); !outcome && !ctx.IsDone()) {
                             logger.Log(failures, "Running maintenance failed", "err", outcome.Err());
                           }
                         }};
};

}  // namespace lumeris::alertmanager::replica
