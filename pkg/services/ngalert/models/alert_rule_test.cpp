/*
 * Pins down how queries and rules are normalized, checked, patched and compared. Most tests build
 * a query from raw model text, run one step and compare the exact outcome, so a changed default or
 * message shows up here. Rules are then made from such queries to test saving, panel links,
 * filling from a stored rule and diffs. The tests share no state; each builds its own rules.
 */
#include "pkg/services/ngalert/models/alert_rule.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/yaml/yaml.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::ngalert::models {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// The model text isn't parsed here, so tests can pass broken JSON. The range runs from ten minutes
// ago to now, which `PreSave` accepts.
AlertQuery QueryOf(std::string_view model) {
  return {.RefID = "A", .RelativeTimeRange = {.From = 10min}, .DatasourceUID = "prom", .Model = {std::string(model)}};
}

TEST(AlertQuery, IsSavedWithACompleteModel) {
  struct Case {
    std::string_view Given;
    std::string_view Saved;
  };
  // Keys come out sorted and 1.0 as 1. A zero or a string in "maxDataPoints" or "intervalMs"
  // counts as missing and gets the default, while 250, 100.7 and 1e300 stay. Characters special to
  // HTML are escaped, the last three digits of the big integer are lost, and `null` passes for an
  // empty object.
  const Case cases[] = {
      {R"({"refId": "A", "expr": "up", "b": 1.0})",
       R"({"b":1,"expr":"up","intervalMs":1000,"maxDataPoints":43200,"refId":"A"})"},
      {R"({"maxDataPoints":0,"intervalMs":250})", R"({"intervalMs":250,"maxDataPoints":43200})"},
      {R"({"maxDataPoints":"9","intervalMs":"9"})", R"({"intervalMs":1000,"maxDataPoints":43200})"},
      {R"({"maxDataPoints":100.7,"intervalMs":1e300})", R"({"intervalMs":1e+300,"maxDataPoints":100.7})"},
      {R"({"a":"<b>&","big":12345678901234567890})",
       R"({"a":"\u003cb\u003e\u0026","big":12345678901234567000,"intervalMs":1000,"maxDataPoints":43200})"},
      {"null", R"({"intervalMs":1000,"maxDataPoints":43200})"},
  };
  for (const auto& [given, saved] : cases) {
    AlertQuery query = QueryOf(given);
    EXPECT_OK(query.PreSave());
    EXPECT_EQ(query.Model.Text, saved);
    // `GetModel` on a saved query must give the same text again, or each save would look like a
    // change.
    EXPECT_EQ(MUST(query.GetModel()), saved);
  }

  // The query type is set only inside the model; saving copies it to the field.
  AlertQuery range = QueryOf(R"({"queryType":"range"})");
  EXPECT_OK(range.PreSave());
  EXPECT_EQ(range.QueryType, "range");
}

TEST(AlertQuery, RefusesFaultyModelsAndRanges) {
  // Empty text fails although `null` is accepted. 1e999 is valid JSON syntax but too large for a
  // double, and a query type must be a string.
  const std::pair<std::string_view, std::string_view> faults[] = {
      {"{", "failed to set query type to query model: failed to unmarshal query model: "},
      {"", "failed to set query type to query model: failed to unmarshal query model: "},
      {"[1]", "failed to set query type to query model: failed to unmarshal query model: "},
      {R"({"a":1e999})", "failed to set query type to query model: failed to unmarshal query model: "},
      {R"({"queryType":3})", "failed to set query type to query model: failed to get queryType from query model: 3"},
  };
  for (const auto& [model, message] : faults) {
    // Only the start is compared, since the JSON parser words the rest.
    EXPECT_FAILS(QueryOf(model).PreSave(), StartsWith(std::string(message)));
  }

  AlertQuery inverted = QueryOf("{}");
  // Both ends count back from the evaluation, so this range starts now and ends ten minutes ago.
  inverted.RelativeTimeRange = {.From = 0s, .To = 10min};
  EXPECT_FAILS(inverted.PreSave(), "invalid relative time range: {From:0s To:10m0s}");
  // Equal ends are refused too, as the range would be empty.
  inverted.RelativeTimeRange.To = 0s;
  EXPECT_FAILS(inverted.PreSave(), "invalid relative time range: {From:0s To:0s}");
  // Expressions read no time range of their own, so the same 0s to 0s passes once the data source
  // is one of these.
  for (const char* expression : {"__expr__", "-100"}) {
    inverted.DatasourceUID = expression;
    EXPECT_OK(inverted.PreSave());
  }
}

TEST(AlertQuery, ShowsItsExpression) {
  EXPECT_EQ(MUST(QueryOf(R"({"expr":"up"})").GetQuery()), "up");
  // A missing "expr" gives the named error, which callers can tell from one of the wrong type.
  EXPECT_FAILS(QueryOf("{}").GetQuery(), ErrQueryExprMissing);
  EXPECT_FAILS(QueryOf(R"({"expr":[1]})").GetQuery(), "failed to cast query to string: [1]");
}

TEST(AlertQuery, HasItsRangeInSeconds) {
  const std::string written =
      R"({"refId":"A","queryType":"","relativeTimeRange":{"from":600,"to":0.5},"datasourceUid":"prom","model":{"b":1}})";
  AlertQuery query = QueryOf(R"({"b":1})");
  query.RelativeTimeRange.To = 500ms;
  EXPECT_EQ(MUST(json::Marshal(query)), written);
  // Writing keeps fractions of a second but reading drops them: 500ms is written as 0.5 and comes
  // back as 0s.
  const RelativeTimeRange read = MUST(json::Unmarshal<AlertQuery>(written)).RelativeTimeRange;
  EXPECT_EQ(std::pair(read.From, read.To), std::pair(Duration(10min), Duration(0s)));
  // Fractions are cut toward zero, so -1.9 gives -1 and not -2.
  EXPECT_EQ(MUST(json::Unmarshal<RelativeTimeRange>(R"({"from":1.9,"to":-1.9})")).To, -1s);

  RelativeTimeRange range;
  EXPECT_OK(yaml::Unmarshal("from: 600\nto: 60", range));
  EXPECT_EQ(std::pair(range.From, range.To), std::pair(Duration(10min), Duration(1min)));
  EXPECT_EQ(MUST(yaml::Marshal(range)), "from: 600\nto: 60\n");

  // An explicit null is refused rather than read as zero, and so is a number too large for a
  // duration.
  const std::pair<std::string_view, std::string_view> faults[] = {
      {R"({"from":"1m"})", "invalid duration 1m"},
      {R"({"from":null})", "invalid duration <nil>"},
      {R"({"to":1e30})", "invalid duration 1e30"},
  };
  for (const auto& [text, message] : faults) {
    EXPECT_FAILS(json::Unmarshal<RelativeTimeRange>(text), HasSubstr(std::string(message)));
  }
  // YAML is stricter than JSON: 1.5 fails here, where JSON would cut it to 1. The last number is a
  // valid int64 but too many seconds for a duration.
  for (const char* text : {"from: 1.5", "from: 1m", "to: 9223372036854775807"}) {
    EXPECT_FAILS(yaml::Unmarshal(text, range), StartsWith("invalid duration "));
  }
}

TEST(AlertRule, IsStampedWhenAllItsQueriesCanBeSaved) {
  const lumeris::testkit::ManualClock clock;
  // The faulty query comes second, so the first has already passed when saving fails. Both have
  // the id "A", which the message names.
  AlertRule rule{.Data = {QueryOf("{}"), QueryOf("{")}};
  EXPECT_FAILS(rule.PreSave(clock), StartsWith("invalid alert query A: failed to set query type"));
  EXPECT_TRUE(rule.Updated.IsZero());
  rule.Data.pop_back();
  EXPECT_OK(rule.PreSave(clock));
  EXPECT_EQ(rule.Updated, clock.Now());
}

TEST(AlertRule, IsLinkedToThePanelOfItsAnnotations) {
  AlertRule rule{.DashboardUID = "old", .PanelID = 7};
  // Without annotations, success means that the old link is untouched.
  EXPECT_OK(rule.SetDashboardAndPanelFromAnnotations());
  EXPECT_EQ(std::pair(rule.GetDashboardUID(), rule.GetPanelID()), std::pair(std::string("old"), int64_t{7}));

  rule.Annotations = {{"__dashboardUid__", "new"}};
  EXPECT_FAILS(rule.SetDashboardAndPanelFromAnnotations(),
               "both annotations __dashboardUid__ and __panelId__ must be specified");
  rule.Annotations["__panelId__"] = "x";
  EXPECT_FAILS(rule.SetDashboardAndPanelFromAnnotations(), "annotation __panelId__ must be a valid integer Panel ID");
  // A leading plus sign is accepted, and the new pair replaces "old" and 7 together.
  rule.Annotations["__panelId__"] = "+12";
  EXPECT_OK(rule.SetDashboardAndPanelFromAnnotations());
  EXPECT_EQ(std::pair(rule.GetDashboardUID(), rule.GetPanelID()), std::pair(std::string("new"), int64_t{12}));
}

TEST(AlertRule, FillsAPartialOneFromTheStored) {
  const AlertRule stored{.Title = "stored",
                         .Condition = "B",
                         .Data = {QueryOf("{}")},
                         .IntervalSeconds = 60,
                         .NamespaceUID = "folder",
                         .RuleGroup = "group",
                         .NoDataState = NoDataStateOK,
                         .ExecErrState = ExecutionErrorStateOK,
                         .For = 1min,
                         .Labels = {{"a", "1"}}};
  // The condition is given without queries, so "C" must give way to the stored "B". `For` needs
  // the marker, because its default of zero would count as given.
  AlertRule partial{.Condition = "C", .For = -1ns};
  PatchPartialAlertRule(stored, partial);
  EXPECT_EQ(std::tie(partial.Title, partial.Condition, partial.IntervalSeconds, partial.NamespaceUID, partial.RuleGroup,
                     partial.NoDataState, partial.ExecErrState, partial.For),
            std::tie(stored.Title, stored.Condition, stored.IntervalSeconds, stored.NamespaceUID, stored.RuleGroup,
                     stored.NoDataState, stored.ExecErrState, stored.For));
  EXPECT_EQ(partial.Data.size(), 1);
  // Labels aren't filled in: an empty map means that the rule has none.
  EXPECT_TRUE(partial.Labels.empty());

  // Here condition and queries are both given, and `For` is a deliberate zero, so all of them must
  // survive.
  AlertRule whole{.Title = "new", .Condition = "C", .Data = {QueryOf("{}"), QueryOf("{}")}, .For = 0s};
  PatchPartialAlertRule(stored, whole);
  EXPECT_EQ(std::tie(whole.Title, whole.Condition), std::tuple("new", "C"));
  EXPECT_EQ(whole.Data.size(), 2);
  EXPECT_EQ(whole.For, 0s);
}

TEST(AlertRule, KeepsAPanelLinkUnlessAnnotationsMadeIt) {
  const auto linkOf = [](const AlertRule& rule) { return std::pair(rule.GetDashboardUID(), rule.GetPanelID()); };
  const AlertRule byFile{.DashboardUID = "d", .PanelID = 3};
  // This one has no link and no annotations, like a rule sent back by a client that doesn't know
  // of the link.
  AlertRule sentBack;
  PatchPartialAlertRule(byFile, sentBack);
  EXPECT_EQ(linkOf(sentBack), linkOf(byFile));

  const AlertRule other{.DashboardUID = "e", .PanelID = 4};
  AlertRule linked = other;
  PatchPartialAlertRule(byFile, linked);
  EXPECT_EQ(linkOf(linked), linkOf(other));

  // The link is the same as before, but now annotations account for it, so their absence in the
  // partial rule removes it.
  AlertRule byAnnotations = byFile;
  byAnnotations.Annotations = {{"__dashboardUid__", "d"}, {"__panelId__", "3"}};
  AlertRule unlinked;
  PatchPartialAlertRule(byAnnotations, unlinked);
  // No link reads as "" and -1.
  EXPECT_EQ(linkOf(unlinked), linkOf({}));
}

TEST(AlertRule, HasAnIntervalThatTheSchedulerCanKeep) {
  EXPECT_OK(ValidateRuleGroupInterval(60, 10));
  // 0 and -10 are multiples of 10 and fail by their sign; 15 fails by its remainder.
  for (const int64_t interval : {0, -10, 15}) {
    EXPECT_FAILS(ValidateRuleGroupInterval(interval, 10), ErrAlertRuleInvalid);
  }
  EXPECT_FAILS(ValidateRuleGroupInterval(95, 10),
               "invalid alert rule: interval (1m35s) should be non-zero and divided exactly by scheduler interval: 10");
}

TEST(AlertRule, ShowsWhatAnotherHasDifferent) {
  const AlertRule rule{.ID = 1, .Title = "a", .Data = {QueryOf(R"({"a":1,"b":2})")}, .Labels = {{"team", "x"}}};
  AlertRule other = rule;
  EXPECT_THAT(rule.Diff(other).Paths(), testing::IsEmpty());
  other.ID = 2;
  other.Title = "b";
  other.Data[0].RelativeTimeRange.To = 1min;
  other.Data[0].Model.Text = R"({"a":1,"b":3})";
  other.Labels = {{"team", "y"}};
  // The id differs too but is ignored. A changed model is reported as a whole, not by its key "b",
  // whereas a label is named by its key.
  EXPECT_THAT(rule.Diff(other, {"ID"}).Paths(),
              ElementsAre("Title", "Data[0].RelativeTimeRange.To", "Data[0].Model", "Labels[team]"));
}

TEST(AlertRule, IsTheSameHoweverItsQueriesAreWritten) {
  AlertRule saved{.Data = {QueryOf(R"({"expr": "a > 1", "b": 1.0, "queryType": "range"})")}};
  const AlertRule posted = saved;
  AlertRule sentBack = saved;
  // Same content as the saved model, with other key order and 1e3 for 1000. The `QueryType` field
  // is still empty and only normalizing fills it.
  sentBack.Data[0].Model.Text = R"({"queryType":"range","maxDataPoints":43200,"intervalMs":1e3,"b":1,"expr":"a > 1"})";
  MUST(saved.Data[0].PreSave());
  // Both directions are tried, since either side may be the one that still needs normalizing.
  for (const AlertRule& other : {posted, sentBack}) {
    EXPECT_THAT(saved.Diff(other).Paths(), testing::IsEmpty());
    EXPECT_THAT(other.Diff(saved).Paths(), testing::IsEmpty());
  }

  AlertRule faulty = posted;
  faulty.Data[0].Model.Text = "{";
  // The broken model can't be normalized, so its empty `QueryType` also differs from the saved
  // "range".
  EXPECT_THAT(saved.Diff(faulty).Paths(), ElementsAre("Data[0].QueryType", "Data[0].Model"));
}

TEST(AlertRule, HasNoPanelHoweverThatIsWritten) {
  const AlertRule none;
  // Set but empty values differ from unset optionals in a plain comparison; the diff must see them
  // as equal.
  const AlertRule byFile{.DashboardUID = "", .PanelID = 0};
  EXPECT_THAT(byFile.Diff(none).Paths(), testing::IsEmpty());
  EXPECT_THAT(none.Diff(byFile).Paths(), testing::IsEmpty());
  EXPECT_THAT(none.Diff({.DashboardUID = "d", .PanelID = 3}).Paths(), ElementsAre("DashboardUID", "PanelID"));
}

TEST(RulesGroup, IsInTheOrderOfItsIndexes) {
  const auto rule = [](int64_t index, int64_t id) {
    return std::make_shared<const AlertRule>(AlertRule{.ID = id, .RuleGroupIndex = index});
  };
  // Sorting by id alone would give 3, 5, 9, and by index alone could leave 9 before 3.
  RulesGroup group{rule(2, 5), rule(1, 9), rule(1, 3)};
  group.SortByGroupIndex();
  EXPECT_THAT(group, ElementsAre(testing::Pointee(testing::Field(&AlertRule::ID, 3)),
                                 testing::Pointee(testing::Field(&AlertRule::ID, 9)),
                                 testing::Pointee(testing::Field(&AlertRule::ID, 5))));
}

}  // namespace
}  // namespace lumeris::ngalert::models
