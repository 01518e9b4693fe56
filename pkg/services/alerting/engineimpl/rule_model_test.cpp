/*
 * Builds rules from settings JSON and checks either the fields of the result or the exact refusal.
 * `Build` wraps the JSON in a stored alert with fixed ids and hands it to `NewRuleFromDBAlert`,
 * with the query condition as the one known type. The two readers of durations are called
 * directly, with tables of text, expected value and expected failure.
 */
#include "pkg/services/alerting/engineimpl/rule_model.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/services/alerting/conditions/query.h"
#include "pkg/services/alerting/validation_error.h"

namespace lumeris::alerting {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

const ConditionFactories Factories = {{"query", conditions::NewQueryCondition}};

// Complete enough to be built: the same query without an evaluator is refused further down.
constexpr std::string_view Condition =
    R"({"type":"query","query":{"params":["A","5m","now"]},"evaluator":{"type":"no_value"}})";

// Panel and dashboard have different ids, so a message that mixed them up would not match.
Result<Rule> Build(std::string_view settings) {
  const simplejson::Json parsed(MUST(json::Unmarshal<json::Value>(settings)));
  return NewRuleFromDBAlert({.Id = 1, .OrgId = 1, .DashboardId = 3, .PanelId = 2, .Name = "cpu", .Settings = parsed},
                            Factories);
}

TEST(RuleModel, ReadsTheSettings) {
  const Rule rule = MUST(Build(
      text::Format(R"({"noDataState":5,"executionErrorState":"any","alertRuleTags":{"team":"a"},"conditions":[%s,%s],)"
                   R"("notifications":[{"id":7,"uid":"other"},{"id":8},{"uid":"mail"}]})",
                   Condition, Condition)));
  // Neither the settings nor the alert give a frequency, so the 60 seconds are the fallback.
  EXPECT_EQ(rule.Frequency, 60);
  // The 5 in the settings is a number where a text is expected, and is passed over rather than
  // refused.
  EXPECT_EQ(rule.NoDataState, models::NoDataSetNoData);
  EXPECT_EQ(rule.ExecutionErrorState.String(), "any");
  EXPECT_EQ(rule.Conditions.size(), 2U);
  // An id wins over a uid in the same entry, so "other" is in neither list.
  EXPECT_THAT(rule.Notifications, ElementsAre("mail"));
  EXPECT_THAT(rule.NotificationIDs, ElementsAre(7, 8));
  EXPECT_THAT(rule.AlertRuleTags, ElementsAre(tag::Tag{.Key = "team", .Value = "a"}));
}

TEST(RuleModel, RefusesWhatCannotBeEvaluated) {
  const std::string prefix = "alert validation error: ";
  const std::string ids = " AlertId: 1 PanelId: 2 DashboardId: 3";
  // The second case has a broken condition as well, yet the notification is what it reports:
  // notifications are read before conditions. An id must be a number, so "7" in quotes counts as
  // none.
  const std::pair<std::string, std::string> cases[] = {
      {"{}", "Alert is missing conditions"},
      {R"({"conditions":[{}],"notifications":[{"id":"7"}]})",
       "Neither id nor uid is specified in 'notifications' block, type assertion to string failed" + ids},
      {R"({"conditions":[{}]})", "Unknown alert condition: " + ids},
      {R"({"conditions":[{"type":"threshold"}]})", "Unknown alert condition: threshold" + ids},
      {R"({"conditions":[{"type":"query","query":{"params":["A","5m","now"]}}]})",
       "error in condition 0: evaluator missing type property" + ids},
  };
  for (const auto& [settings, message] : cases) {
    const Result<Rule> built = Build(settings);
    EXPECT_FAILS(built, prefix + message);
    EXPECT_TRUE(built.Err().As<ValidationError>()) << settings;
  }
}

TEST(RuleModel, ReadsHowOftenARuleIsEvaluated) {
  const std::string unit = "time unit not supported. supported units: [s m h d]";
  const std::string unreadable = "\"evaluate every\" field could not be parsed";
  // Only the first number and unit count, so "1h30m" is 3600 and not 5400. Units are in lower
  // case. "5w" has the right shape but no known unit, which gives the other message.
  const std::tuple<const char*, int64_t, std::string> cases[] = {
      {"10s", 10, ""},       {"1m", 60, ""},         {"2h", 7200, ""},
      {"1d", 86400, ""},     {"1h30m", 3600, ""},    {"", 0, unreadable},
      {"10", 0, unreadable}, {"10S", 0, unreadable}, {"m5", 0, unreadable},
      {"5w", 0, unit},       {"10ms", 0, unit},      {"0m", 0, "\"evaluate every\" cannot be zero or below"},
  };
  for (const auto& [text, seconds, failure] : cases) {
    const Result<int64_t> read = GetTimeDurationStringToSeconds(text);
    EXPECT_TRUE(failure.empty() ? testkit::Succeeded(read) : testkit::FailedWith(read, failure)) << text;
    EXPECT_EQ(read ? *read : 0, seconds) << text;
  }
  // Twenty digits don't fit into 64 bits and are refused. Eighteen do, but not once multiplied by
  // the 86400 seconds of a day; the result must still be above zero.
  EXPECT_FALSE(GetTimeDurationStringToSeconds("99999999999999999999d"));
  EXPECT_GT(MUST(GetTimeDurationStringToSeconds("999999999999999999d")), 0);
}

TEST(RuleModel, ReadsHowLongARuleIsPending) {
  const std::string none = "alert validation error: no specified unit, error: time unit not supported.";
  const std::string wrong = "alert validation error: could not parse for field, error: time unit not supported.";
  // Unlike above, all parts are added up and fractions are allowed. A lone "0" needs no unit,
  // while "10" does. "2d" gets past the check of units and fails in the parsing after it, hence
  // its different message.
  const std::tuple<const char*, Duration, std::string> cases[] = {
      {"", 0s, ""},        {"0", 0s, ""},
      {"5m", 5min, ""},    {"1h30m", 90min, ""},
      {"1.5h", 90min, ""}, {"10", 0s, none},
      {"5M", 0s, none},    {"5x", 0s, wrong},
      {"5ms", 0s, wrong},  {"2d", 0s, "alert validation error: Could not parse for field"},
  };
  for (const auto& [text, duration, failure] : cases) {
    const Result<Duration> read = GetForValue(text);
    EXPECT_TRUE(failure.empty() ? testkit::Succeeded(read) : testkit::FailedWith(read, StartsWith(failure))) << text;
    EXPECT_EQ(read ? *read : 0s, duration) << text;
  }
}

}  // namespace
}  // namespace lumeris::alerting
