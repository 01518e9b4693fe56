/*
 * Runs the reducers and the command "classic_conditions" on small, hand-made values and compares
 * texts. The reducers are called directly, by name. For the command, `Condition` writes the JSON
 * of one condition, `ModelOf` wraps a list of them, and the command made of that model runs on
 * variables and a budget. One budget serves a whole test, so what earlier runs took still counts
 * in later ones.
 */
#include "pkg/expr/classic/classic.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/classic/reduce.h"
#include "pkg/expr/mathexp/testkit/values.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::classic {
namespace {

using mathexp::NullableFloat;
using mathexp::testkit::NumberOf;
using mathexp::testkit::SeriesOf;

// In the lists below `{}` is a null, a point without a value, while this is a value that is no
// number. Both have to be tried.
constexpr double NaN = std::numeric_limits<double>::quiet_NaN();

// `evaluator` goes in as raw JSON, so it has to be a whole object, while `joined` and `refID` are
// quoted here. With the reducer "last" a series is judged by its last valid point.
std::string Condition(std::string_view evaluator, std::string_view refID, std::string_view joined = "and") {
  return text::Format(R"({"evaluator": %s, "operator": {"type": %q}, "query": {"params": [%q, "5m", "now"]},
                          "reducer": {"type": "last"}})",
                      evaluator, joined, refID);
}

json::Value ModelOf(const std::vector<std::string>& conditions) {
  return MUST(json::Parse(text::Concat(R"({"conditions": [)", text::Join(conditions, ","), "]}")));
}

TEST(ClassicReducers, MakeOneNumberOfASeries) {
  // The order matters: the texts below list their numbers in the order of these names.
  constexpr std::string_view Names[] = {"avg",  "sum",    "min",  "max",      "count",        "count_non_null",
                                        "last", "median", "diff", "diff_abs", "percent_diff", "percent_diff_abs"};
  // In the first case 10 and 4 are valid, so "diff" is 4 - 10 = -6 and "percent_diff" is -6 / 10 *
  // 100 = -60, while "count" still sees 4 points. In the second the oldest valid value is -4, and
  // "percent_diff" is 7 / 4 * 100 = 175, positive because the value rose.
  const std::pair<std::vector<NullableFloat>, std::string_view> cases[] = {
      {{10, {}, 4, NaN}, "7 14 4 10 4 2 4 7 -6 6 -60 60"},
      {{NaN, -4, 1, 3}, "0 0 -4 3 4 3 3 1 7 7 175 175"},
      {{5}, "5 5 5 5 1 1 5 5 0 0 0 0"},
      {{{}, 0, {}}, "0 0 0 0 3 1 0 0 0 0 0 0"},
      {{{}, NaN, {}}, "null null null null 3 null null null null null null null"},
      {{}, "null null null null null null null null null null null null"},
  };
  for (const auto& [values, numbers] : cases) {
    std::vector<std::pair<int64_t, NullableFloat>> points;
    for (const NullableFloat& value : values) {
      points.emplace_back(points.size(), value);
    }
    const mathexp::Value series = SeriesOf("", {}, points);
    std::vector<std::string> reduced;
    for (const std::string_view name : Names) {
      const NullableFloat number = FindReducer(name)(*series.As<mathexp::Series>());
      reduced.push_back(number ? text::ToString(*number) : "null");
    }
    EXPECT_EQ(text::Join(reduced, " "), numbers);
  }
}

TEST(ClassicConditions, SayWhatIsWrongWithTheirModel) {
  // The operator "xor" is refused only from the second condition on, since the first has nothing
  // before it to be joined to.
  const std::string good = Condition(R"({"type": "no_value"})", "A", "xor");
  const std::pair<std::vector<std::string>, std::string_view> cases[] = {
      {{good, good}, "condition 2 operator must be `and` or `or`"},
      {{Condition(R"({"type": "no_value"})", "")}, "condition 1 is missing the query RefID argument"},
      {{R"({"query": {"params": []}})"}, "condition 1 is missing the query RefID argument"},
      {{R"({"query": {"params": ["A"]}, "reducer": {"type": "mean"}})"}, "invalid reducer 'mean' in condition 1"},
      {{Condition(R"({"type": "eq"})", "A")}, "evaluator invalid evaluator type: eq"},
      {{Condition(R"({"type": "gt", "params": []})", "A")}, "evaluator 'gt' is missing the threshold parameter"},
      {{Condition(R"({"type": "outside_range", "params": [1, 2, 3]})", "A")}, "ranged evaluator requires 2 parameters"},
  };
  for (const auto& [conditions, message] : cases) {
    EXPECT_FAILS(UnmarshalConditionsCmd(ModelOf(conditions)), std::string(message));
  }
  EXPECT_FAILS(UnmarshalConditionsCmd(ModelOf({R"({"query": "A"})"})),
               testing::StartsWith("failed to unmarshal remarshaled classic condition body: "));
}

TEST(ClassicConditions, CompareEachNumberWithTheirThresholds) {
  // Bounds are excluded: 5 is neither above nor below 5, and neither 5 nor 10 is within or outside
  // their range. A range may name its bounds in either order, and "gt" ignores a second parameter.
  // The NaN and the null pass no threshold, and just one of them matches "no_value".
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"type": "gt", "params": [5, 7]})", "7 10 11"},
      {R"({"type": "lt", "params": [5]})", "4"},
      {R"({"type": "within_range", "params": [10, 5]})", "7"},
      {R"({"type": "outside_range", "params": [5, 10]})", "4 11"},
      {R"({"type": "no_value"})", "none"},
  };
  mathexp::Budget budget;
  mathexp::Results numbers;
  for (const NullableFloat& number : std::vector<NullableFloat>{4, 5, 7, 10, 11, NaN, {}}) {
    numbers.Values.push_back(NumberOf({}, number));
  }
  for (const auto& [evaluator, firing] : cases) {
    const auto command = MUST(UnmarshalConditionsCmd(ModelOf({Condition(evaluator, "A")})));
    const mathexp::Results results = MUST(command->Execute(Context::Background(), {{"A", numbers}}, budget));
    EXPECT_EQ(mathexp::testkit::Text(results), "number  1");
    std::vector<std::string> matched;
    for (const json::Value& match : results.Values[0].AsDataFrame()->Meta->Custom.Items()) {
      matched.emplace_back(match["value"] == "" ? "none" : *match["value"].AsString());
    }
    EXPECT_EQ(text::Join(matched, " "), firing) << evaluator;
  }
}

TEST(ClassicConditions, JoinAndExplainTheirOutcomes) {
  const mathexp::Vars vars{
      {"High", {{SeriesOf("cpu", {{"host", "a"}}, {{1, 1}, {2, 2.5}}), SeriesOf("cpu", {{"host", "b"}}, {{1, 1}})}}},
      {"Low", {{NumberOf({}, 0.5)}}},
      {"None", {{mathexp::NoData()}}},
  };
  // The members stand in alphabetical order because the marshaled text is compared as a whole.
  const std::string high = R"({"labels":{"host":"a"},"metric":"cpu","value":"2.5"})";
  const std::string none = R"({"labels":null,"metric":"NoData","value":""})";
  struct Case {
    std::vector<std::pair<std::string_view, std::string_view>> Conditions;
    std::string_view Result;
    std::vector<std::string> Matches;
  };
  // Matches are kept even when the joined outcome is 0. No data in the last condition makes the
  // result null with "and" as with "or", but no data followed by an "and" that doesn't hold gives
  // 0.
  const Case cases[] = {
      {{}, "null", {}},
      {{{"and", "High"}}, "1", {high}},
      {{{"xor", "Low"}}, "0", {}},
      {{{"and", "None"}}, "null", {none}},
      {{{"and", "Unknown"}}, "null", {none}},
      {{{"and", "High"}, {"and", "Low"}}, "0", {high}},
      {{{"and", "Low"}, {"or", "High"}}, "1", {high}},
      {{{"and", "None"}, {"and", "Low"}}, "0", {none}},
      {{{"and", "High"}, {"or", "None"}}, "null", {high, none}},
      {{{"and", "High"}, {"and", "None"}}, "null", {high, none}},
  };
  mathexp::Budget budget;
  for (const auto& [parts, result, matches] : cases) {
    std::vector<std::string> conditions;
    std::vector<std::string> refIDs;
    for (const auto& [joined, refID] : parts) {
      conditions.push_back(Condition(R"({"type": "gt", "params": [2]})", refID, joined));
      refIDs.emplace_back(refID);
    }
    const auto command = MUST(UnmarshalConditionsCmd(ModelOf(conditions)));
    EXPECT_EQ(command->NeedsVars(), refIDs);
    const mathexp::Results results = MUST(command->Execute(Context::Background(), vars, budget));
    EXPECT_EQ(mathexp::testkit::Text(results), text::Concat("number  ", result));
    EXPECT_EQ(MUST(json::Marshal(results.Values[0].AsDataFrame()->Meta->Custom)),
              text::Concat("[", text::Join(matches, ","), "]"));
  }
  const auto command = MUST(UnmarshalConditionsCmd(ModelOf({Condition(R"({"type": "no_value"})", "A")})));
  EXPECT_FAILS(command->Execute(Context::Background(), {{"A", {{mathexp::Scalar{"s", 1}}}}}, budget),
               "can only reduce type series, got type scalar");
  EXPECT_EQ(
      mathexp::testkit::Text(MUST(MUST(UnmarshalConditionsCmd(nullptr))->Execute(Context::Background(), vars, budget))),
      "number  null");

  const auto firing = MUST(UnmarshalConditionsCmd(ModelOf({Condition(R"({"type": "gt", "params": [2]})", "High")})));
  // At most 100 of the 10000000 points are left after this, whatever the runs above took. That is
  // enough for one more run with a match but not for two.
  ASSERT_OK(budget.Take(9'999'900 - budget.Taken().Total()));
  EXPECT_OK(firing->Execute(Context::Background(), vars, budget));
  EXPECT_FAILS(firing->Execute(Context::Background(), vars, budget),
               "matching conditions would make more than 10000000 points");
}

}  // namespace
}  // namespace lumeris::classic
