#pragma once

#include <forward_list>
#include <functional>
#include <memory>

#include "base/context/context.h"
#include "base/tasks/clock.h"
#include "base/tasks/source.h"

namespace lumeris::tasks {

/// A task that costs no thread while it has nothing to do. Whatever wakes it has its function run once on the pool,
/// where it may block. It never runs twice at once: wake-ups during a run make it run once more after that.
///
///   tasks::Sleeper collection{clock, [this](const Context& ctx) {
///     collection.WakeAfter(15min);
///     Collect(ctx);
///   }};
///
/// A wake-up says that there may be something to do, not what: the function looks for itself, and takes all there is.
/// An exception that leaves it is logged, and ends that run only.
///
/// The function's context ends with `Cancel`, `Stop` or the parent's, and from then on no run begins, even if the task
/// was woken before. Declare the task after everything that its function uses.
class Sleeper {
 public:
  using Function = std::move_only_function<void(const Context&)>;

  /// It sleeps until it is woken for the first time.
  Sleeper(Clock& clock, Function function, const Context& parent = {});
  Sleeper(const Sleeper&) = delete;
  Sleeper& operator=(const Sleeper&) = delete;

  /// Stops it. Its own function may destroy it too, and then goes on to its end without it.
  ~Sleeper();

  /// Like `WakeAfter` and `WakeAt`, may be called from any thread, the function itself and callbacks, and under locks.
  void Wake();

  /// Sets its one timer, in place of an earlier setting that has not fired. Other wake-ups leave the timer alone.
  void WakeAfter(Duration delay) { timer.Set(delay); }
  void WakeAt(Instant due) { timer.SetAt(due); }

  /// From now on also wakes it when a queue gets an item or is closed, a signal is set, or a ticker ticks; at once if
  /// that has happened already. The source must outlive the task. To be called by the owner alone, before sharing it.
  void WakeOn(const Source& source);

  /// Ends the context without waiting for a run. To stop many, cancel all of them before the first is joined.
  void Cancel() { scope.Cancel(); }

  /// Cancels, and waits until no run is left. From its own function it can't wait, so there it only cancels. Whoever
  /// holds what a run may wait for must not call it: a lock, the thread of the timers, another task that it joins.
  void Stop();

 private:
  struct Run;

  void Submit();
  void RunWhileWoken();

  Clock& clock;
  const void* const maker;
  std::unique_ptr<Function> function;
  CancelScope scope;

  std::mutex mutex;
  std::condition_variable ended;
  bool woken = false;
  bool submitted = false;
  Run* current = nullptr;

  Timer timer;
  std::unique_ptr<Timer> retry;
  std::forward_list<Source::Watcher> watchers;
};

}  // namespace lumeris::tasks
