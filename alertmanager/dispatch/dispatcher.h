#pragma once

#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "alertmanager/types/alert.h"
#include "base/context/context.h"
#include "base/prom/registry.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::alertmanager::notify {
class Stage;
}
namespace lumeris::alertmanager::provider {
class Alerts;
}

namespace lumeris::alertmanager::dispatch {

class GroupTurns;
class Route;

/// Shared by all dispatchers that one alert manager has had. `registry` must outlive it.
struct DispatcherMetrics {
  /// The metrics of limits need not be registered where there are none.
  DispatcherMetrics(prom::Registry& registry, bool registerLimitMetrics);

  prom::Gauge& AggrGroups;
  prom::Summary& ProcessingDuration;
  const std::shared_ptr<prom::CounterVec> AggrGroupLimitReached;
};

struct Limits {
  int MaxNumberOfAggregationGroups = 0;  ///< 0: no limit.
};

/// The alerts of one group that passed a filter.
struct AlertGroup {
  types::AlertSlice Alerts;
  types::LabelSet Labels;
  std::string Receiver;
};

struct AlertGroups {
  std::vector<AlertGroup> Groups;
  /// The receivers of each alert, one for each of its groups.
  std::unordered_map<types::Fingerprint, std::vector<std::string>> Receivers;
};

/// Sorts the provider's alerts into groups by the routes of one configuration, and hands each group to the pipeline
/// when its time has come. Nothing here holds a thread while it waits.
class Dispatcher {
 public:
  struct Environment {
    provider::Alerts& Alerts;
    const Route& Routes;
    const notify::Stage& Pipeline;
    /// How long a flush may take, by the group interval of its route.
    std::function<Duration(Duration)> Timeout;
    dispatch::Limits Limits;
    GroupTurns& Turns;
    DispatcherMetrics& Metrics;
    const logging::Logger& Logger;
    tasks::Clock& Clock;
  };

  /// What it is given, and all that the pipeline uses, must outlive it.
  explicit Dispatcher(const Environment& environment);

  /// Stops it, and waits for the flushes that still run. Where nobody may wait, as in a transaction, stop it there and
  /// have a task destroy it.
  ~Dispatcher();

  void Start();

  /// From now on it takes in no alert and lets no flush begin or wait; only those that are sending go on.
  void Close();

  /// Closes it, and returns when no flush is left or the context ends. So notifications that were sent are also logged
  /// before it is stopped.
  void Finish(const Context& ctx);

  /// Cancels the flushes that are under way. When it returns no alert is sorted and no flush begins any more.
  void Stop();

  using RouteFilter = std::function<bool(const Route&)>;
  using AlertFilter = std::function<bool(const types::Alert&, const Time& now)>;

  /// The groups, sorted by labels and receiver, each with its alerts in the order of lists. Groups without an alert
  /// that passes are left out. The filters are called without a lock: they may ask the muters, and delay no new alert.
  AlertGroups Groups(const RouteFilter& routeFilter, const AlertFilter& alertFilter) const;

 private:
  class Core;

  const std::unique_ptr<Core> core;
};

}  // namespace lumeris::alertmanager::dispatch
