#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "alertmanager/labels/matcher.h"
#include "base/time/duration.h"

namespace lumeris::alertmanager::config {
struct Route;
}

namespace lumeris::alertmanager::dispatch {

/// What a route does with its alerts, with all that it has from the routes above.
struct RouteOpts {
  std::string Receiver;
  std::vector<std::string> GroupBy;  ///< Ascending. Alerts with equal values of these labels are one group.
  bool GroupByAll = false;
  Duration GroupWait = 30s;       ///< Before a new group's first notification.
  Duration GroupInterval = 5min;  ///< Between two notifications of a group.
  Duration RepeatInterval = 4h;   ///< Before a notification is repeated.
  std::vector<std::string> MuteTimeIntervals;
  std::vector<std::string> ActiveTimeIntervals;

  /// `<RouteOpts send_to:"team" group_by:["job"] group_by_all:false timers:"30s"|"5m0s">`
  std::string String() const;
};
RECORD(RouteOpts);

/// A node of the routing tree, which decides who is notified of an alert. The tree never changes; threads may share it.
class Route {
 public:
  /// Builds the whole tree below a node of a configuration that was checked.
  explicit Route(const config::Route& configured, const Route* parent = nullptr);
  Route(const Route&) = delete;
  Route& operator=(const Route&) = delete;

  const RouteOpts& Options() const { return options; }

  /// The matchers from the root down to here: `{}/{severity="critical"}`. Siblings may share one. Instances compare it.
  const std::string& Key() const { return key; }

  /// The nodes that handle an alert with these labels, in the order of the tree.
  std::vector<const Route*> Match(const types::LabelSet& labels) const;

  /// Visits this node and all below, parents first.
  void Walk(const std::function<void(const Route&)>& visit) const;

 private:
  bool Match(const types::LabelSet& labels, std::vector<const Route*>& matches) const;

  RouteOpts options;
  labels::Matchers matchers;
  bool continues;
  std::string key;
  std::vector<std::unique_ptr<const Route>> routes;
};

}  // namespace lumeris::alertmanager::dispatch
