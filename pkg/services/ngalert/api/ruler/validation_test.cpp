#include "pkg/services/ngalert/api/ruler/validation.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/definitions/rule_groups.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::api {
namespace {

using models::AlertRule;
using testing::AllOf;
using testing::ElementsAre;
using testing::Field;

const setting::UnifiedAlertingSettings Cfg{.BaseInterval = 10s, .DefaultRuleEvaluationInterval = 1min};

/// Everything but the condition X can be evaluated.
Result<> Check(const models::Condition& condition, const std::string&) {
  return condition.Condition == "X" ? errors::New("no X") : Result<>();
}

Result<std::vector<AlertRule>> Validate(std::string_view group) {
  return ValidateRuleGroup(MUST(json::Unmarshal<definitions::PostableRuleGroupConfig>(group)), 7, "folder", Check, Cfg);
}

TEST(ValidateRuleGroup, FillsNewRulesAndLeavesMissingFieldsOfStoredOnesEmpty) {
  const std::vector<AlertRule> rules = MUST(Validate(R"({"name":"g","rules":[
      {"zephrin_alert":{"title":"new","condition":"A","data":[{"refId":"A"}]}},
      {"zephrin_alert":{"uid":"u"}},
      {"for":"5m","labels":{"a":"b"},"annotations":{"__dashboardUid__":"d","__panelId__":"12"},
       "zephrin_alert":{"uid":"v","title":"full","no_data_state":"OK","exec_err_state":"Error"}}]})"));
  ASSERT_EQ(rules.size(), 3);
  int64_t index = 0;
  for (const AlertRule& rule : rules) {
    EXPECT_THAT(rule, AllOf(Field(&AlertRule::OrgID, 7), Field(&AlertRule::NamespaceUID, "folder"),
                            Field(&AlertRule::RuleGroup, "g"), Field(&AlertRule::RuleGroupIndex, ++index),
                            Field(&AlertRule::IntervalSeconds, 60)));
  }
  EXPECT_EQ(rules[0].NoDataState, models::NoDataStateNoData);
  EXPECT_EQ(rules[0].ExecErrState, models::ExecutionErrorStateAlerting);
  EXPECT_EQ(rules[0].For, 0s);
  EXPECT_EQ(rules[1].NoDataState, models::NoDataState());
  EXPECT_EQ(rules[1].ExecErrState, models::ExecutionErrorState());
  EXPECT_EQ(rules[1].For, -1ns);
  EXPECT_EQ(rules[2].NoDataState, models::NoDataStateOK);
  EXPECT_EQ(rules[2].ExecErrState, models::ExecutionErrorStateError);
  EXPECT_EQ(rules[2].For, 5min);
  EXPECT_EQ(rules[2].DashboardUID, "d");
  EXPECT_EQ(rules[2].PanelID, 12);
}

TEST(ValidateRuleGroup, SaysWhatIsWrong) {
  const std::string longest(190, 'x');
  const auto group = [](std::string_view head, std::string_view rule) {
    return text::Format(R"({%s,"rules":[%s]})", head, rule);
  };
  const auto ours = [&](std::string_view keys) { return group(R"("name":"g")", text::Format(R"({%s})", keys)); };
  const auto posted = [&](std::string_view alert) { return ours(text::Format(R"("zephrin_alert":{%s})", alert)); };
  constexpr std::string_view At0 = "invalid rule specification at index [0]: ";
  const std::pair<std::string, std::string> cases[] = {
      {group(R"("name":"")", ""), "rule group name cannot be empty"},
      {group(text::Format(R"("name":%q)", longest), ""), "(no error)"},
      {group(text::Format(R"("name":%q)", longest + "x"), ""), "rule group name is too long. Max length is 190"},
      {group(R"("name":"g","interval":"20s500ms")", ""), "(no error)"},
      {group(R"("name":"g","interval":"15s")", ""),
       "rule evaluation interval (15 second) should be positive number that is multiple of the base interval of 10 "
       "seconds"},
      {ours(R"("expr":"up")"), text::Concat(At0, "not Lumeris managed alert rule")},
      {posted(""), text::Concat(At0, "alert rule title cannot be empty")},
      {posted(text::Format(R"("uid":"u","title":%q)", longest)), "(no error)"},
      {posted(text::Format(R"("uid":"u","title":%q)", longest + "x")),
       text::Concat(At0, "alert rule title is too long. Max length is 190")},
      {posted(R"("title":"a","no_data_state":"ok")"), text::Concat(At0, "unknown NoData state option ok")},
      {posted(R"("title":"a","exec_err_state":"NoData")"), text::Concat(At0, "unknown Error state option NoData")},
      {posted(R"("title":"a")"), text::Concat(At0, "invalid alert rule: no queries or expressions are found")},
      {posted(R"("uid":"u","condition":"A")"),
       text::Concat(At0,
                    "invalid alert rule: query is not specified by condition is. You must specify both query and "
                    "condition to update existing alert rule")},
      {posted(R"("title":"a","condition":"X","data":[{}])"),
       text::Concat(At0, "failed to validate condition of alert rule a: no X")},
      {ours(R"("annotations":{"__dashboardUid__":"d"},"zephrin_alert":{"uid":"u"})"),
       text::Concat(At0, "both annotations __dashboardUid__ and __panelId__ must be specified")},
      {group(R"("name":"g")", R"({"zephrin_alert":{"uid":"u"}},{"zephrin_alert":{"uid":"v"}},)"
                              R"({"zephrin_alert":{"uid":"u"}})"),
       "rule [2] has UID u that is already assigned to another rule at index 0"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_EQ(testkit::ErrorText(Validate(text)), error) << text;
  }
}

}  // namespace
}  // namespace lumeris::ngalert::api
