#pragma once

#include <condition_variable>
#include <mutex>

#include "alertmanager/dispatch/dispatcher.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/store/alerts.h"
#include "base/tasks/sleeper.h"

namespace lumeris::alertmanager::dispatch {

/// The flushes of all groups that are under way.
class RunningFlushes {
 public:
  struct Ending {
    void operator()(RunningFlushes* flushes) const { flushes->End(); }
  };
  using Flush = std::unique_ptr<RunningFlushes, Ending>;

  /// All of them end with `life`.
  explicit RunningFlushes(const Context& life) : life(life) {}

  /// One more, for as long as the answer lives. Null once they are closed.
  Flush Begin();

  /// Lets none begin any more.
  void Close() { patience.Cancel(); }

  /// Returns when none is left or the context ends.
  void Wait(const Context& ctx);

  const Context& Life() const { return life; }
  /// Ends when they are closed.
  const Context& Patience() const { return patience; }

 private:
  void End();

  const Context life;
  const CancelScope patience = life.WithCancel();
  std::mutex mutex;
  std::condition_variable allEnded;
  int count = 0;
};

/// The alerts of one route that have equal values of its grouping labels. They are handed to the pipeline first when
/// the route's group wait is over, and then every group interval, until they have ended and that was told.
///
/// After a restart, what is new may have waited for long already. So the first report of an alert from before it
/// doesn't wait for the interval. Those that are still unconfirmed don't begin one, for they may be no news.
class AggrGroup : public std::enable_shared_from_this<AggrGroup> {
 public:
  /// It keeps references to the environment and `running`. A flush that is under way keeps it alive.
  AggrGroup(const Dispatcher::Environment& environment, const Route& route, types::LabelSet labels,
            RunningFlushes& running);

  /// Returns whether it hastens the next flush. That is awaited only when the dispatcher says so.
  bool Insert(types::Fingerprint fingerprint, const types::AlertPtr& alert);
  void AwaitHastenedFlush();

  /// Only whoever inserts alerts can rely on the answer.
  bool Empty() const { return alerts.Empty(); }

  const types::LabelSet& Labels() const { return labels; }
  types::AlertSlice Alerts() const { return alerts.List(); }

 private:
  struct Flush;

  /// What a timer wakes. It leaves the rest to others, so it is soon done.
  void BeginFlush();
  void Tell(std::unique_ptr<Flush> flush);
  void EndFlush();
  /// For the pipeline. It ends with the time of the flush.
  Context ContextOf(Flush& flush, const Time& now);
  /// In the form in which others are told of it.
  types::AlertPtr Told(const types::Alert& alert) const;

  const Dispatcher::Environment& environment;
  const Route& route;
  const types::LabelSet labels;
  const notify::Key key;
  RunningFlushes& running;
  store::Alerts alerts;

  std::mutex mutex;
  bool hasFlushed = false;
  bool isFlushing = false;
  Instant due = Never;
  Instant hastened = Never;  ///< When alerts that have come since the last flush want the next, if that is earlier.
  tasks::Sleeper flushes;
};

}  // namespace lumeris::alertmanager::dispatch
