/*
 * Checks which text an alert shows as its value.
 */
#include "pkg/services/ngalert/api/prometheus/statuses.h"

#include <gtest/gtest.h>

namespace lumeris::ngalert::api {
namespace {

using Values = std::vector<std::pair<std::string, std::optional<double>>>;

TEST(ToAlert, ShowsTheNumbersBehindTheCondition) {
  // The condition is `B`, so the value of `A` is left out, while `B1`, `B2` and `B10` count as its
  // numbers. With `A` alone, the evaluation string "all" is shown. A normal state shows nothing.
  const std::tuple<eval::State, Values, std::string_view> cases[] = {
      {eval::State::Alerting, {{"A", 1}, {"B", 0.5}}, "5e-01"},
      {eval::State::Pending, {{"B2", 2}, {"B10", {}}, {"B1", 1}}, "B10: NaN, B1: 1e+00, B2: 2e+00"},
      {eval::State::Alerting, {{"A", 1}}, "all"},
      {eval::State::Normal, {{"B", 1}}, ""},
  };
  for (const auto& [kind, values, shown] : cases) {
    state::State state{.State = kind, .LastEvaluationString = "all"};
    state.Results.push_back(std::make_shared<state::Evaluation>(state::Evaluation{.Values = values, .Condition = "B"}));
    EXPECT_EQ(ToAlert(state, {}).Value, shown);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::api
