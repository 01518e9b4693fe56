/*
 * Turns a checked configuration into a routing tree and finds the nodes that handle an alert's
 * labels. Options are settled during construction, where each node starts from its parent's and
 * lays its own over them, so matching never has to look upwards. Match goes down depth first, and
 * a node takes an alert itself only if no child did.
 */
#include "alertmanager/dispatch/route.h"

#include <algorithm>

#include "alertmanager/config/all_matchers.h"
#include "alertmanager/config/config.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::dispatch {

DESCRIBE(RouteOpts, FIELD(Receiver, .json = "receiver"), FIELD(GroupBy, .json = "groupBy", .emptyAsNull = true),
         FIELD(GroupByAll, .json = "groupByAll"), FIELD(GroupWait, .json = "groupWait"),
         FIELD(GroupInterval, .json = "groupInterval"), FIELD(RepeatInterval, .json = "repeatInterval"),
         FIELD(MuteTimeIntervals, .json = "-"), FIELD(ActiveTimeIntervals, .json = "-"));

namespace {

RouteOpts Inherit(const RouteOpts& inherited, const config::Route& configured) {
  RouteOpts options = inherited;
  if (!configured.Receiver.empty()) {
    options.Receiver = configured.Receiver;
  }
  // Labels listed here win over `GroupByAll`, whether configured beside them or inherited. Without
  // them, the inherited list stays, already sorted.
  if (!configured.GroupBy.empty()) {
    options.GroupBy = configured.GroupBy;
    std::ranges::sort(options.GroupBy);
    options.GroupByAll = false;
  } else if (configured.GroupByAll) {
    options.GroupByAll = true;
  }
  options.GroupWait = configured.GroupWait.value_or(options.GroupWait);
  options.GroupInterval = configured.GroupInterval.value_or(options.GroupInterval);
  options.RepeatInterval = configured.RepeatInterval.value_or(options.RepeatInterval);
  // Unlike the options above, these aren't inherited: an empty list replaces the parent's.
  options.MuteTimeIntervals = configured.MuteTimeIntervals;
  options.ActiveTimeIntervals = configured.ActiveTimeIntervals;
  return options;
}

}  // namespace

std::string RouteOpts::String() const {
  return text::Format("<RouteOpts send_to:%q group_by:%q group_by_all:%t timers:%q|%q>", Receiver, GroupBy, GroupByAll,
                      GroupWait, GroupInterval);
}

Route::Route(const config::Route& configured, const Route* parent)
    : options(Inherit(parent != nullptr ? parent->options : RouteOpts(), configured)),
      matchers(config::AllMatchers(configured.Match, configured.MatchRE, configured.Matchers)),
      continues(configured.Continue) {
  // Sorted before the key is built, so the order of matchers in the configuration doesn't change
  // the key.
  std::ranges::sort(matchers);
  key = parent != nullptr ? text::Concat(parent->key, "/", matchers.String()) : matchers.String();
  // Children come last, for their constructors read this node's options and key.
  for (const config::Route& child : configured.Routes) {
    routes.push_back(std::make_unique<const Route>(child, this));
  }
}

std::vector<const Route*> Route::Match(const types::LabelSet& labels) const {
  std::vector<const Route*> matches;
  Match(labels, matches);
  return matches;
}

bool Route::Match(const types::LabelSet& labels, std::vector<const Route*>& matches) const {
  if (!matchers.Matches(labels)) {
    return false;
  }
  bool anyTookIt = false;
  // If children A, B and C all match and only A continues, A and B take the alert and C isn't
  // asked. If only A matches, this node still doesn't add itself.
  for (const auto& route : routes) {
    if (route->Match(labels, matches)) {
      anyTookIt = true;
      if (!route->continues) {
        break;
      }
    }
  }
  if (!anyTookIt) {
    matches.push_back(this);
  }
  return true;
}

void Route::Walk(const std::function<void(const Route&)>& visit) const {
  visit(*this);
  for (const auto& route : routes) {
    route->Walk(visit);
  }
}

}  // namespace lumeris::alertmanager::dispatch
