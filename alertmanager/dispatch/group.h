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

  /// Begins a flush, which lasts as long as the returned handle. Null after `Close`.
  Flush Begin();

  /// Lets no flush begin any more.
  void Close() { patience.Cancel(); }

  /// Returns when no flush is left or the context ends.
  void Wait(const Context& ctx);

  const Context& Life() const { return life; }
  /// Ends at `Close`, and with `Life` at the latest.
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
/// the route's group wait is over, and then every group interval, until a flush succeeds in which they are resolved.
///
/// After a restart, news may have waited for long already. So the first report of an alert from before it doesn't wait
/// for the interval. Nor does any report until a flush has had a confirmed alert, for unconfirmed ones may be no news.
/// Unconfirmed reports themselves hasten only the first flush. Else, where no others come, each alert that ends would
/// be a notification of its own.
class AggrGroup : public std::enable_shared_from_this<AggrGroup> {
 public:
  /// It keeps references to the environment and `running`. A flush that is under way keeps it alive.
  AggrGroup(const Dispatcher::Environment& environment, const Route& route, types::LabelSet labels,
            RunningFlushes& running);

  /// Returns whether the alert makes the next flush due earlier, which takes effect with `RescheduleFlush`.
  bool Insert(types::Fingerprint fingerprint, const types::AlertPtr& alert);
  void RescheduleFlush();

  /// Only whoever inserts alerts can rely on the result.
  bool Empty() const { return alerts.Empty(); }

  const types::LabelSet& Labels() const { return labels; }
  types::AlertSlice Alerts() const { return alerts.List(); }

 private:
  struct Flush;

  /// Run by the timer. It leaves the flush itself to other tasks, so it returns soon.
  void BeginFlush();
  void RunPipeline(std::unique_ptr<Flush> flush);
  void EndFlush();
  /// The context for the pipeline. It ends at the latest when the flush's time is up.
  Context ContextOf(Flush& flush, const Time& now);
  /// A copy of the alert for notifications, without an end that lies in the future.
  types::AlertPtr ForNotification(const types::Alert& alert) const;

  const Dispatcher::Environment& environment;
  const Route& route;
  const types::LabelSet labels;
  const notify::Key key;
  RunningFlushes& running;
  store::Alerts alerts;

  std::mutex mutex;
  bool hasBegun = false;    ///< Whether there was any flush.
  bool hasFlushed = false;  ///< Whether there was one with a confirmed alert.
  bool isFlushing = false;
  Instant due = Never;
  Instant hastened = Never;  ///< When alerts that came since the last flush need the next, if before `due`.
  tasks::Sleeper flushes;
};

}  // namespace lumeris::alertmanager::dispatch
