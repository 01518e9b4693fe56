/*
 * Checks the translation of legacy conditions into queries and the making of rules from them. The
 * first tests write settings as JSON, parse them as stored settings would be, and compare either a
 * short summary of the result or its exact text. The others share a fixture whose alert they
 * change before making a rule from it again. Tables of cases hold the edge values: time ranges,
 * intervals, title lengths and state names.
 */
#include "pkg/services/sqlstore/migrations/ualert/rules.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::ualert {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

// Left as it is, a condition reads query A from five minutes ago until now, which Summary shows as
// "A 300-0".
struct LegacyCondition {
  std::string RefID = "A";
  std::string From = "5m";
  std::string To = "now";
  std::string Model = "{}";
};

// The model goes in unquoted, so a case can pass any JSON, even "null" or "[1]". No conditions
// give an empty array.
DashAlertSettings SettingsWith(const std::vector<LegacyCondition>& conditions) {
  const std::string written = text::Join(conditions, ",", [](const LegacyCondition& condition) {
    return text::Format(
        R"({"evaluator":{"params":[3],"type":"gt"},"operator":{"type":"and"},"reducer":{"type":"avg","params":[]},)"
        R"("query":{"params":[%q,%q,%q],"datasourceId":7,"model":%s}})",
        condition.RefID, condition.From, condition.To, condition.Model);
  });
  return MUST(json::Unmarshal<DashAlertSettings>(text::Format(R"({"conditions":[%s]})", written)));
}

// Both organisations have a data source 7. Only that of organisation 1 may be picked, so "foreign"
// must not turn up in a result.
Result<Condition> Translate(const std::vector<LegacyCondition>& conditions) {
  return TransConditions(SettingsWith(conditions), 1, {{{1, 7}, "source"}, {{2, 7}, "foreign"}});
}

/// "A 300-0" for a query with its time range, "C(A,B)" for the expression with what its conditions read.
std::string Summary(const Condition& condition) {
  const json::Value data = MUST(json::Parse(condition.Data));
  return text::Join(data.Items(), " ", [&](const json::Value& query) {
    const std::string refID = query["refId"].String();
    // The expression is the one entry whose refId is the condition's own; the rest are queries.
    if (refID != condition.Condition) {
      const json::Value& range = query["relativeTimeRange"];
      return text::Format("%s %s-%s", refID, range["from"].NumberText(), range["to"].NumberText());
    }
    // The first parameter of a condition is the refId of the query that it reads.
    const auto read = [](const json::Value& part) { return part["query"]["params"].At(0).String(); };
    return text::Format("%s(%s)", refID, text::Join(query["model"]["conditions"].Items(), ",", read));
  });
}

// Conditions with the same refId and time range share a query, while a further range needs a new
// id. In the fifth case the 10m range keeps A and the 5m range becomes B, so the conditions, still
// in their old order, read B and then A. The expression takes the first free letter: B when A and
// C are in use. "1.5--300" is a range from 1.5 seconds ago to 300 seconds ahead, since an end of
// "5m" lies in the future and "-5m" in the past.
TEST(TransConditionsTest, EachTimeOfAQueryIsAQueryOfItsOwn) {
  const struct {
    std::vector<LegacyCondition> Conditions;
    std::string Queries;
  } cases[] = {
      {{}, "A()"},
      {{{"A"}, {"B"}}, "A 300-0 B 300-0 C(A,B)"},
      {{{"C"}, {"A"}}, "A 300-0 B(C,A) C 300-0"},
      {{{"A"}, {"A"}}, "A 300-0 B(A,A)"},
      {{{"A", "5m"}, {"A", "10m"}}, "A 600-0 B 300-0 C(B,A)"},
      // The new ids keep away from those that later conditions have.
      {{{"A", "5m"}, {"A", "10m"}, {"B"}}, "A 600-0 B 300-0 C 300-0 D(C,A,B)"},
      {{{"A", "now-1h30m", "now-1m"}}, "A 5400-60 B(A)"},
      {{{"A", "1.5s", "5m"}}, "A 1.5--300 B(A)"},
      {{{"A", "5m", "-5m"}}, "A 300-300 B(A)"},
  };
  for (const auto& test : cases) {
    const auto condition = Translate(test.Conditions);
    ASSERT_OK(condition) << test.Queries;
    EXPECT_EQ(Summary(*condition), test.Queries);
  }
}

// The whole text is compared, so the order of keys counts too. "targetFull" takes the place of
// "target", "hide" is dropped and the refId is written into the model. The id is larger than a
// signed 64-bit integer can be and would lose digits as a double, so it shows that numbers keep
// their text.
TEST(TransConditionsTest, QueriesAreWrittenAsRulesStoreThem) {
  const std::string model =
      R"({"targetFull":"a.b","target":"#A","hide":true,"queryType":"range","id":12345678901234567890})";
  EXPECT_EQ(MUST(Translate({{.Model = model}})).Data,
            R"([{"refId":"A","queryType":"range","relativeTimeRange":{"from":300,"to":0},"datasourceUid":"source",)"
            R"("model":{"id":12345678901234567890,"queryType":"range","refId":"A","target":"a.b"}},)"
            R"({"refId":"B","queryType":"","relativeTimeRange":{"from":0,"to":0},"datasourceUid":"__expr__",)"
            R"("model":{"type":"classic_conditions","refId":"B","conditions":[{"evaluator":{"params":[3],"type":"gt"},)"
            R"("operator":{"type":"and"},"query":{"params":["A"]},"reducer":{"type":"avg"}}]}}])");
  // A null model is treated like an empty one.
  EXPECT_THAT(MUST(Translate({{.Model = "null"}})).Data, HasSubstr(R"("model":{"refId":"A"})"));
}

// The first map has the id 7 of the condition. The second has no 7, but the uid that the model
// names, which is then used.
TEST(TransConditionsTest, ADataSourceThatWasMadeAgainIsFoundByItsUID) {
  const DashAlertSettings settings = SettingsWith({{.Model = R"({"datasource":{"uid":"named"}})"}});
  EXPECT_THAT(MUST(TransConditions(settings, 1, {{{1, 7}, "source"}})).Data, HasSubstr(R"("datasourceUid":"source")"));
  EXPECT_THAT(MUST(TransConditions(settings, 1, {{{1, 8}, "named"}})).Data, HasSubstr(R"("datasourceUid":"named")"));
  // With no id to find and no uid in the model, the query is still written, with an empty data
  // source.
  for (const std::string model : {"null", R"({"datasource":"name"})"}) {
    EXPECT_THAT(MUST(TransConditions(SettingsWith({{.Model = model}}), 1, {})).Data,
                HasSubstr(R"("datasourceUid":"")"));
  }
}

TEST(TransConditionsTest, BadQueriesAreRefused) {
  DashAlertSettings settings = SettingsWith({{}, {}});
  // Leaves the second condition two parameters. The message counts conditions from one, hence
  // "cond 2".
  settings.Conditions[1].Query.Params.pop_back();
  EXPECT_FAILS(TransConditions(settings, 1, {}), "unexpected number of query parameters in cond 2, want 3 got 2");

  // In turn: a unit that isn't known, a start without a duration, a duration beyond the 2,562,047
  // hours that fit into 64 bits of nanoseconds, an end that is no time, and a model that is no
  // object.
  for (const LegacyCondition& bad :
       {LegacyCondition{.From = "now-1d"}, LegacyCondition{.From = "now"}, LegacyCondition{.From = "2562048h"},
        LegacyCondition{.To = "later"}, LegacyCondition{.Model = "[1]"}}) {
    EXPECT_FALSE(Translate({bad}).Ok()) << bad.From << bad.To << bad.Model;
  }
}

// Each test gets a fresh alert. The uid has ten characters, so with its separator it takes 11 of a
// title's 190 bytes.
class MakeAlertRuleTest : public testing::Test {
 protected:
  Result<AlertRule> Make() const {
    return MakeAlertRule({"B", "[]"}, alert, "0123456789", "folder", Time::FromUnix(1000));
  }

  AlertRule Made() const { return MUST(Make()); }

  DashAlert alert{.Id = 3, .OrgId = 1, .PanelId = 4, .Name = "cpu", .Message = "hot", .DashboardUID = "dash"};
};

// The largest integer ends in 7, so rounding it down takes 7 away and doesn't overflow.
TEST_F(MakeAlertRuleTest, IntervalsAreMultiplesOfTen) {
  for (const auto& [frequency, interval] :
       std::map<int64_t, int64_t>{{-5, 10}, {0, 10}, {11, 10}, {65, 60}, {INT64_MAX, INT64_MAX - 7}}) {
    alert.Frequency = frequency;
    EXPECT_EQ(Made().IntervalSeconds, interval) << frequency;
  }
}

TEST_F(MakeAlertRuleTest, TitlesFitTheirColumnAndCutNoCharacter) {
  const auto repeated = [](std::string_view piece, int count) {
    std::string text;
    while (count-- > 0) {
      text += piece;
    }
    return text;
  };
  // "ä" has two bytes, so 100 of them exceed the limit. Of the 179 bytes left beside the uid, 89
  // characters fill 178, and the title ends up with 189. The second title cuts that one to 179
  // bytes again, which now leaves room for the "_" as well; hence "_ " before the uid.
  const struct {
    std::string Name;
    std::string Title;
    std::string SecondTitle;  ///< When the first is taken.
  } cases[] = {
      {"cpu", "cpu", "cpu 0123456789"},
      {repeated("a", 190), repeated("a", 190), repeated("a", 179) + " 0123456789"},
      {repeated("a", 200), repeated("a", 179) + "_0123456789", repeated("a", 179) + " 0123456789"},
      {repeated("ä", 100), repeated("ä", 89) + "_0123456789", repeated("ä", 89) + "_ 0123456789"},
  };
  for (const auto& test : cases) {
    alert.Name = test.Name;
    AlertRule rule = Made();
    EXPECT_EQ(rule.Title, test.Title);
    EXPECT_EQ(rule.RuleGroup, test.Title);
    MakeTitleUnique(rule);
    EXPECT_EQ(rule.Title, test.SecondTitle);
    EXPECT_EQ(rule.RuleGroup, test.SecondTitle);
  }
}

TEST_F(MakeAlertRuleTest, TagsBecomeLabels) {
  DashAlertSettings& settings = alert.ParsedSettings;
  settings.AlertRuleTags = MUST(json::Parse(R"({"team":"db","level":3,"rule_uid":"x"})"));
  // Labels are compared in the order of their keys. The level isn't a string and comes out empty,
  // and the rule's own uid wins over the tag.
  EXPECT_THAT(Made().Labels, ElementsAre(Pair("level", ""), Pair("rule_uid", "0123456789"), Pair("team", "db")));
  // An array has no members, so it yields no labels instead of an error.
  settings.AlertRuleTags = json::Value::Array({"team"});
  EXPECT_THAT(Made().Labels, ElementsAre(Pair("rule_uid", "0123456789")));
  EXPECT_THAT(Made().Annotations, ElementsAre(Pair("__alertId__", "3"), Pair("__dashboardUid__", "dash"),
                                              Pair("__panelId__", "4"), Pair("message", "hot")));
}

TEST_F(MakeAlertRuleTest, StatesAreTranslated) {
  const struct {
    std::string Legacy;
    std::string NoData;
    std::string ExecErr;
  } cases[] = {{"ok", "OK", "OK"},
               {"", "NoData", "Alerting"},
               {"alerting", "Alerting", "Alerting"},
               {"keep_state", "NoData", "Error"}};
  for (const auto& test : cases) {
    // One legacy value goes to both settings, which shows where the two translations differ.
    alert.ParsedSettings.NoDataState = alert.ParsedSettings.ExecutionErrorState = test.Legacy;
    EXPECT_EQ(Made().NoDataState, test.NoData) << test.Legacy;
    EXPECT_EQ(Made().ExecErrState, test.ExecErr) << test.Legacy;
  }
  // "no_data" is valid for the first setting only, so the error has to come from the second.
  alert.ParsedSettings = {.NoDataState = "no_data", .ExecutionErrorState = "no_data"};
  EXPECT_FAILS(Make(), "unrecognized Execution Error setting no_data");
  // Upper case isn't accepted.
  alert.ParsedSettings = {.NoDataState = "OK"};
  EXPECT_FAILS(Make(), "unrecognized No Data setting OK");
}

}  // namespace
}  // namespace lumeris::ualert
