/*
 * Checks how ReadResults turns the frames of a query answer into states, errors and the numbers
 * behind each series. Read wraps plain fields into a response and evaluates it against the shared
 * ConditionC, and Outline flattens the results into one string, so that a table row can state a
 * whole outcome. The classic condition test builds its response by hand instead, because Read has
 * no way to set frame metadata. No state is shared between the tests beyond the constant
 * condition.
 */
#include "pkg/services/ngalert/eval/evalimpl/results.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::ngalert::eval {
namespace {

using data::Labels;
using data::NewField;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using NullableFloat = data::Optional<double>;

// A null cell and a missing row are different inputs: `{NullableFloat()}` makes one row without a
// value, `{}` makes a field of length 0. Without labels the field has none.
data::FieldPtr Numbers(std::vector<NullableFloat> cells, std::optional<Labels> labels = {}) {
  return NewField<NullableFloat>("", std::move(labels), std::move(cells));
}

/// Queries A and D of the data source "x" and B of "y", and expressions.
const PreparedCondition ConditionC = models::Condition{"C",
                                                       {{.RefID = "A", .DatasourceUID = "x", .Model = {"{}"}},
                                                        {.RefID = "B", .DatasourceUID = "y", .Model = {"{}"}},
                                                        {.RefID = "C", .DatasourceUID = "__expr__", .Model = {"{}"}},
                                                        {.RefID = "D", .DatasourceUID = "x", .Model = {"{}"}},
                                                        {.RefID = "E", .DatasourceUID = "-100", .Model = {"{}"}},
                                                        {.RefID = "F", .DatasourceUID = "__expr__", .Model = {"{}"}}}};

/// Each frame as its fields.
using Answers = std::map<std::string, std::vector<std::vector<data::FieldPtr>>>;

// A RefID mapped to an empty list still gets its Frames set, so it stands for a query that was
// answered without frames. A RefID left out of the map has no response whatsoever, and the tests
// use both.
Results Read(const Answers& answers) {
  backend::QueryDataResponse response;
  for (const auto& [refID, frames] : answers) {
    data::Frames& made = response.Responses[refID].Frames.emplace();
    for (const std::vector<data::FieldPtr>& fields : frames) {
      made.push_back(data::NewFrame("", fields));
      made.back()->RefID = refID;
    }
  }
  return ReadResults(response, ConditionC);
}

// Gives "State {labels}" for each result, followed by the error text if there is one, joined by ";
// " in the order of the results, as in "Alerting {host=a}; Normal {}".
std::string Outline(const Results& results) {
  return text::Join(results, "; ", [](const Result& result) {
    return text::Format("%s {%s}%s%s", result.State, result.Instance, result.Error ? " " : "",
                        result.Error ? result.Error->Text() : "");
  });
}

// Zero is Normal, while a negative number and NaN alert like other nonzero values. A null cell, a
// field without rows and a frame without fields each give NoData, and only the last loses the
// labels, having no field to carry them. A frame of the wrong shape becomes an Error result
// without labels.
TEST(ResultsTest, EachFrameGivesTheStateOfItsSeries) {
  const Labels a{{"host", "a"}};
  const std::pair<std::vector<data::FieldPtr>, std::string_view> cases[] = {
      {{Numbers({0.0}, a)}, "Normal {host=a}"},
      {{Numbers({-0.5}, a)}, "Alerting {host=a}"},
      {{Numbers({std::nan("")})}, "Alerting {}"},
      {{Numbers({NullableFloat()}, a)}, "NoData {host=a}"},
      {{Numbers({}, a)}, "NoData {host=a}"},
      {{}, "NoData {}"},

      {{nullptr}, "unable to get frame row length: frame's field at index 0 is nil"},
      {{Numbers({1.0}), Numbers({})},
       "unable to get frame row length: frame has different field lengths, field 0 is len 1 but field 1 is len 0"},
      {{NewField<Time>("", {}, {Time()}), Numbers({1.0}, a)},
       "looks like time series data, only reduced data can be alerted on."},
      {{Numbers({1.0, 2.0}, a)}, "unexpected row length: 2 instead of 0 or 1"},
      {{Numbers({1.0}), Numbers({1.0})}, "unexpected field length: 2 instead of 1"},
      {{Numbers({}), Numbers({})}, "unexpected field length: 2 instead of 1"},
      {{NewField<double>("", a, {1.0})}, "invalid field type: []float64"},
  };
  // TrimPrefix leaves an outline without the prefix as it is, so one comparison serves both kinds
  // of row. The second check makes sure that an error carries the whole prefix, with empty labels
  // and the RefID C.
  for (const auto& [fields, expected] : cases) {
    const std::string shape = "Error {} invalid format of evaluation results for the alert definition C: ";
    const std::string outline = Outline(Read({{"C", {fields}}}));
    EXPECT_EQ(text::TrimPrefix(outline, shape), expected);
    EXPECT_EQ(outline.starts_with("Error"), outline.starts_with(shape));
  }
  EXPECT_EQ(Outline(Read({{"C", {{Numbers({1.0}, a)}, {Numbers({0.0})}}}})), "Alerting {host=a}; Normal {}");
}

// One repeated label set replaces the whole outcome: three frames, the first with labels of its
// own, give a single Error result that names the repeated labels.
TEST(ResultsTest, SeriesWithEqualLabelsFailTheEvaluation) {
  const Labels a{{"host", "a"}};
  const std::string_view error =
      "Error {%[1]s} invalid format of evaluation results for the alert definition : frame cannot uniquely be "
      "identified by its labels: has duplicate results with labels {%[1]s}";
  EXPECT_EQ(Outline(Read({{"C", {{Numbers({1.0})}, {Numbers({1.0}, a)}, {Numbers({0.0}, a)}}}})),
            text::ReplaceAll(error, "%[1]s", "host=a"));
  // The first frame has two rows and the second no fields, yet both count as unlabelled. The
  // duplicate is reported in place of the row length error that the first would give alone.
  EXPECT_EQ(Outline(Read({{"C", {{Numbers({1.0, 1.0})}, {}}}})), text::ReplaceAll(error, "%[1]s", ""));
}

// An empty answer to a data source query outweighs a firing C. Empty queries of one source are
// merged, so A and D give one result with ref_id=A,D, and B of the other source gives a second.
// Empty expressions such as E and F add nothing, and C being empty or absent gives a plain NoData.
TEST(ResultsTest, QueriesWithoutFramesGiveNoDataForTheirDataSource) {
  const std::vector<std::vector<data::FieldPtr>> fires{{Numbers({1.0})}};
  const std::pair<Answers, std::string_view> cases[] = {
      {{{"A", {}}, {"B", fires}, {"C", fires}}, "NoData {datasource_uid=x, ref_id=A}"},
      {{{"A", {}}, {"B", {}}, {"C", fires}, {"D", {}}},
       "NoData {datasource_uid=x, ref_id=A,D}; NoData {datasource_uid=y, ref_id=B}"},
      {{{"A", {}}, {"C", {}}}, "NoData {datasource_uid=x, ref_id=A}"},
      {{{"A", fires}, {"C", {}}}, "NoData {}"},
      {{{"A", fires}, {"C", fires}, {"E", {}}, {"F", {}}}, "Alerting {}"},
      {{{"A", fires}}, "NoData {}"},
  };
  for (const auto& [answers, expected] : cases) {
    EXPECT_EQ(Outline(Read(answers)), expected);
  }
}

// A number stands behind a series if the labels of one contain those of the other, so {host=a,
// zone=1} and {} both belong to {host=a}, but {host=b} does not. Two rows show as null, and the
// field of plain doubles in B is left out.
TEST(ResultsTest, ShowsTheNumbersBehindASeries) {
  const Labels a{{"host", "a"}};
  const Labels aInside{{"host", "a"}, {"zone", "1"}};
  const Labels b{{"host", "b"}};
  const Results results = Read({{"A", {{Numbers({1e6}, aInside)}, {Numbers({0.00001}, b)}, {Numbers({1.0, 2.0}, a)}}},
                                {"B", {{Numbers({123456.0})}, {NewField<double>("", a, {3.0})}}},
                                {"C", {{Numbers({1.0}, a)}, {Numbers({0.0}, b)}}}});
  ASSERT_THAT(results, SizeIs(2));
  EXPECT_EQ(results[0].EvaluationString,
            "[ var='A' labels={host=a, zone=1} value=1e+06 ], [ var='A' labels={host=a} value=null ], "
            "[ var='B' labels={} value=123456 ], [ var='C' labels={host=a} value=1 ]");
  EXPECT_EQ(results[1].EvaluationString,
            "[ var='A' labels={host=b} value=1e-05 ], [ var='B' labels={} value=123456 ], "
            "[ var='C' labels={host=b} value=0 ]");
  // Four numbers are listed in the string but Values has one entry for each RefID. The later frame
  // of A wins, so its null replaces 1e+06.
  ASSERT_THAT(results[0].Values, SizeIs(3));
  EXPECT_EQ(results[0].Values.at("A").Value, std::nullopt);
  EXPECT_EQ(results[0].Values.at("B").Value, 123456);
  EXPECT_EQ(results[0].Values.at("C").Labels, a);

  const Results unlabelled = Read({{"A", {{Numbers({1.0}, a)}, {Numbers({2.0}, b)}}}, {"C", {{Numbers({3.0})}}}});
  EXPECT_EQ(unlabelled.at(0).EvaluationString,
            "[ var='A' labels={host=a} value=1 ], [ var='A' labels={host=b} value=2 ], [ var='C' labels={} value=3 ]");
  EXPECT_EQ(unlabelled.at(0).Values.at("A").Value, 2);
}

// With equal labels each of the 1500 series finds one number in A, which is accepted. Unlabelled
// frames in A match each series, which makes 1500 * 1500 = 2250000 numbers, over the limit of
// 1000000.
TEST(ResultsTest, ManyNumbersBehindEachOfManySeriesAreRefused) {
  std::vector<std::vector<data::FieldPtr>> series;
  for (int i = 0; i < 1500; ++i) {
    series.push_back({Numbers({1.0}, Labels{{"n", std::to_string(i)}})});
  }
  EXPECT_THAT(Read({{"A", series}, {"C", series}}), SizeIs(1500));
  EXPECT_EQ(Outline(Read({{"A", std::vector(1500, std::vector{Numbers({1.0})})}, {"C", series}})),
            "Error {} more than 1000000 numbers stand behind the series of C");
}

// Matches in the frame's custom metadata are shown instead of the cell 1.0. Each is keyed by RefID
// and position, C0 and C1, while Var stays "C". The string "3" is read as the number 3, an empty
// one as no value, and null labels as none.
TEST(ResultsTest, ShowsWhatMatchedAClassicCondition) {
  backend::QueryDataResponse answer;
  const data::FramePtr frame = data::NewFrame("", {Numbers({1.0})});
  frame->RefID = "C";
  const auto match = [](json::Value value, std::string_view metric, json::Value labels) {
    return json::Value::Object({{"value", std::move(value)}, {"metric", metric}, {"labels", std::move(labels)}});
  };
  frame->EnsureMeta().Custom =
      json::Value::Array({match("3", "m", json::Value::Object({{"host", "a"}})), match("", "NoData", nullptr)});
  answer.Responses["C"].Frames = {frame};
  const Results results = ReadResults(answer, ConditionC);
  EXPECT_EQ(results.at(0).EvaluationString,
            "[ var='C0' metric='m' labels={host=a} value=3 ], [ var='C1' metric='NoData' labels={} value=null ]");
  EXPECT_EQ(results.at(0).Values.at("C0").Value, 3);
  EXPECT_EQ(results.at(0).Values.at("C0").Var, "C");
  EXPECT_EQ(results.at(0).Values.at("C0").Labels, (Labels{{"host", "a"}}));
  EXPECT_EQ(results.at(0).Values.at("C1").Value, std::nullopt);
}

}  // namespace
}  // namespace lumeris::ngalert::eval
