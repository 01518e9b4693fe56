#pragma once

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

  /// One more, for as long as the answer lives. Null once none may begin any more.
  Flush Begin();

  /// Lets none begin any more.
  void Close();

  /// Returns when none is left or the context ends.
  void Wait(const Context& ctx);

  /// Ends when they are closed.
  const Context& Patience() const { return patience; }

 private:
  void End();

  std::mutex mutex;
  std::condition_variable allEnded;
  int count = 0;
  bool isClosed = false;
  const CancelScope patience = Context().WithCancel();
};

/// The alerts of one route that have equal values of its grouping labels. They are handed to the pipeline first when
/// the route's group wait is over, and then every group interval, until they have ended and that was told.
class AggrGroup {
 public:
  /// Its flushes end with `parent`. It keeps references to the environment and `running`.
  AggrGroup(const Dispatcher::Environment& environment, const Route& route, types::LabelSet labels,
            RunningFlushes& running, const Context& parent);

  /// Answers whether the time of its first flush has changed. That is awaited only when the dispatcher says so.
  bool Insert(types::Fingerprint fingerprint, const types::AlertPtr& alert);
  void AwaitFirstFlush();

  /// Only whoever inserts alerts can rely on the answer.
  bool Empty() const { return alerts.Empty(); }

  const types::LabelSet& Labels() const { return labels; }
  types::AlertSlice Alerts() const { return alerts.List(); }

 private:
  /// Called with the mutex held.
  void AwaitFlush(Duration delay);
  void Run(const Context& ctx);
  void Flush(const Context& ctx);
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
  Instant due = Never;
  tasks::Sleeper flushes;
};

}  // namespace lumeris::alertmanager::dispatch
