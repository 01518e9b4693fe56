/*
 * Checks how a tree of routes is built from configuration and searched. The tests read YAML into a
 * config::Route and build a Route from it. They then look at the tree through Walk, which shows a
 * parent before its children, or ask Match which routes a label set ends up at.
 */
#include "alertmanager/dispatch/route.h"

#include "alertmanager/config/config.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::dispatch {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

config::Route Read(std::string_view yaml) {
  config::Route route;
  MUST(yaml::Unmarshal(yaml, route));
  return route;
}

TEST(Route, InheritsWhatItDoesNotSay) {
  const Route root(Read(R"(
group_by: [job, cluster]
repeat_interval: 1h
routes:
- receiver: other
  mute_time_intervals: [weekends]
  routes:
  - group_by: [...]
    group_interval: 1m
    routes: [{group_by: []}, {group_by: [job]}]
)"));
  std::vector<std::string> options;
  root.Walk([&](const Route& route) {
    options.push_back(
        text::Format("%s %v %v", route.Options(), route.Options().RepeatInterval, route.Options().MuteTimeIntervals));
  });
  // The [...] sets group_by_all but leaves the inherited names in place. Below it, an empty list
  // counts as nothing said, while [job] replaces the names and turns group_by_all off again. Mute
  // intervals are not handed down: weekends shows up only on the route that names it.
  EXPECT_THAT(
      options,
      ElementsAre(
          R"(<RouteOpts send_to:"" group_by:["cluster" "job"] group_by_all:false timers:"30s"|"5m0s"> 1h0m0s [])",
          R"(<RouteOpts send_to:"other" group_by:["cluster" "job"] group_by_all:false timers:"30s"|"5m0s"> 1h0m0s [weekends])",
          R"(<RouteOpts send_to:"other" group_by:["cluster" "job"] group_by_all:true timers:"30s"|"1m0s"> 1h0m0s [])",
          R"(<RouteOpts send_to:"other" group_by:["cluster" "job"] group_by_all:true timers:"30s"|"1m0s"> 1h0m0s [])",
          R"(<RouteOpts send_to:"other" group_by:["job"] group_by_all:false timers:"30s"|"1m0s"> 1h0m0s [])"));
  // Durations are written in nanoseconds, so the defaults read 30s, 5m and 4h. An unset group_by
  // becomes null.
  EXPECT_EQ(MUST(json::Marshal(Route(config::Route()).Options())),
            R"({"receiver":"","groupBy":null,"groupByAll":false,"groupWait":30000000000,)"
            R"("groupInterval":300000000000,"repeatInterval":14400000000000})");
}

TEST(Route, HasAKeyThatInstancesCompare) {
  const Route root(Read(R"(
routes:
- matchers: ['severity=critical', 'a!=b']
  match: {job: api}
  match_re: {job: 'x"|y'}
)"));
  std::vector<std::string> keys;
  root.Walk([&](const Route& route) { keys.push_back(route.Key()); });
  // A child's key is its parent's, a slash, and its own matchers from all three fields, sorted by
  // name and then value. Values from match_re carry their anchors, so the two for job are compared
  // by ^ and a, and ^ sorts first.
  EXPECT_THAT(keys, ElementsAre("{}", R"({}/{a!="b",job=~"^(?:x\"|y)$",job="api",severity="critical"})"));
}

TEST(Route, MatchesTheFirstChildAndThoseAfterOneThatContinues) {
  const Route root(Read(R"(
receiver: root
match: {env: prod}
routes:
- {receiver: a, match: {a: '1'}, continue: true}
- receiver: b
  match: {b: '1'}
  routes:
  - {receiver: b1, match: {c: '1'}, continue: true}
  - {receiver: b2, match_re: {c: '1|2'}}
- {receiver: c, match: {a: '1'}}
)"));
  // The root has to match too, so env=test finds nothing. A route is in the result only if none of
  // its children match. With a=1 and b=1, route a lets the search go on and b ends it before c; b1
  // and b2 need the label c, so b itself is returned.
  const struct {
    types::LabelSet Labels;
    std::vector<std::string> Receivers;
  } cases[] = {
      {{{"env", "test"}, {"a", "1"}}, {}},
      {{{"env", "prod"}}, {"root"}},
      {{{"env", "prod"}, {"a", "1"}}, {"a", "c"}},
      {{{"env", "prod"}, {"a", "1"}, {"b", "1"}}, {"a", "b"}},
      {{{"env", "prod"}, {"b", "1"}, {"c", "1"}}, {"b1", "b2"}},
      {{{"env", "prod"}, {"b", "1"}, {"c", "2"}}, {"b2"}},
  };
  for (const auto& [labels, expected] : cases) {
    std::vector<std::string> receivers;
    for (const Route* route : root.Match(labels)) {
      receivers.push_back(route->Options().Receiver);
    }
    EXPECT_EQ(receivers, expected) << labels.String();
  }
}

}  // namespace
}  // namespace lumeris::alertmanager::dispatch
