/*
 * Checks the query condition from its JSON model to its matches, with one stub for the data source
 * store and another for the request handler. A test puts a response into `answers`; Eval then
 * builds a condition around the given evaluator and runs it with the fixture's services. The
 * handler keeps the last query, so a test can look at what was asked as well as at what was made
 * of the answer. Time comes from a manual clock that no test here moves, so ranges such as "5m"
 * have exact ends.
 */
#include "pkg/services/alerting/conditions/query.h"

#include <cmath>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/validations/oss.h"
#include "pkg/tsdb/legacydata/request_handler.h"
#include "plugin-sdk/data/field_config.h"

namespace lumeris::alerting::conditions {
namespace {

using data::Labels;
using data::NewField;
using data::NewFrame;
using testing::HasSubstr;

// Knows one data source, by id 7 or by uid "r". The lookup fails only when both differ, so id 6
// together with uid "r" still finds it.
class OneDataSource final : public datasources::testkit::IdleDataSources {
 public:
  Result<datasources::DataSource> GetDataSource(const Context&, const datasources::GetDataSourceQuery& query) override {
    if (query.Id != 7 && query.Uid != "r") {
      return datasources::DataSourceNotFoundError;
    }
    return datasources::DataSource{.Id = 7, .OrgId = query.OrgId, .Name = "rain"};
  }
};

// Returns whatever Answer holds, a response or an error, and overwrites Asked with each request.
struct Answers final : legacydata::RequestHandler {
  Result<legacydata::DataResponse> HandleRequest(const Context&, const datasources::DataSource&,
                                                 const legacydata::DataQuery& query) override {
    Asked = query;
    return Answer;
  }

  // Files the frames under "A", the same name that the models of these tests put first in their
  // query params.
  void Give(data::Frames frames) {
    Answer = legacydata::DataResponse{
        .Results = {{"A", {.RefID = "A", .Dataframes = legacydata::DataFrames(std::move(frames))}}}};
  }

  legacydata::DataQuery Asked;
  Result<legacydata::DataResponse> Answer = legacydata::DataResponse();
};

class QueryConditionTest : public ::testing::Test {
 protected:
  // The evaluator goes into the text as raw JSON, so it must be valid JSON itself or MUST ends the
  // test. The index 2 at the end comes back in texts such as "error in condition 2" and
  // "Condition[2]".
  static Result<std::unique_ptr<const Condition>> Read(std::string_view from, std::string_view to,
                                                       std::string_view evaluator) {
    return NewQueryCondition(
        simplejson::Json(MUST(json::Unmarshal<json::Value>(text::Format(
            R"({"query":{"params":["A","%s","%s"],"datasourceId":7,"model":{"expr":"up","interval":"1m"}},)"
            R"("reducer":{"type":"last"},"evaluator":%s})",
            from, to, evaluator)))),
        2);
  }

  Result<ConditionResult> Eval(std::string_view evaluator) {
    return MUST(Read("5m", "now", evaluator))->Eval(ctx, evaluation, services);
  }

  static std::string Show(const std::vector<EvalMatch>& matches) { return MUST(json::Marshal(matches)); }

  const Context ctx;
  testkit::ManualClock clock;
  OneDataSource dataSources;
  const validations::OSSPluginRequestValidator validator;
  Answers answers;
  const ConditionServices services{dataSources, validator, answers, clock};
  // Shared by all evaluations of one test, so log entries gather here. Tests set its flags before
  // they call Eval.
  EvalContext evaluation{{.OrgID = 3}, clock.Now(), "", nullptr};
};

TEST_F(QueryConditionTest, ReadsTheTimeRangeAndTheEvaluator) {
  // An empty third text means that the model must be accepted. Both ends may be written with or
  // without "now-", but a start of "now" is no duration, "5" lacks its unit and "today" is
  // neither.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"5m", "now", ""},
      {"now-1h30m", "now-5m", ""},
      {"10m", "1m", ""},
      {"now", "now", "time: invalid duration"},
      {"5", "now", "time: missing unit in duration"},
      {"5m", "today", "time: invalid duration"},
  };
  for (const auto& [from, to, failure] : cases) {
    const auto read = Read(from, to, R"({"type":"no_value"})");
    EXPECT_TRUE(*failure == '\0' ? testkit::Succeeded(read) : testkit::FailedWith(read, HasSubstr(failure)))
        << from << " " << to;
  }
  EXPECT_FAILS(Read("5m", "now", "{}"), "error in condition 2: evaluator missing type property");
  EXPECT_FALSE(NewQueryCondition({}, 0));
}

TEST_F(QueryConditionTest, ComparesEachSeriesOfTheFrames) {
  const std::vector<Time> times = {Time::FromUnix(1), Time::FromUnix(2)};
  const data::FieldPtr named = NewField<double>("cpu", {}, {9, 1});
  named->SetConfig({.DisplayNameFromDS = "cpu of b"});
  // With "last", host a gives 9 and "cpu of b" gives 1, so only the first is above 5. "note" holds
  // texts and makes no series. "gone" has no value in either row, yet it is still one of the three
  // in AllMatches, and it does not make the whole result count as "no data".
  answers.Give(
      {NewFrame("load", {NewField<Time>("time", {}, times), NewField<double>("cpu", Labels{{"host", "a"}}, {1, 9}),
                         named, NewField<std::string>("note", {}, {"x", "y"}),
                         NewField<data::Optional<double>>("gone", {}, {{}, {}})})});
  const ConditionResult result = MUST(Eval(R"({"type":"gt","params":[5]})"));
  EXPECT_TRUE(result.Firing);
  EXPECT_FALSE(result.NoDataFound);
  EXPECT_EQ(result.Operator, "and");
  EXPECT_EQ(Show(result.EvalMatches), R"([{"value":9,"metric":"cpu {host=a}","tags":{"host":"a"}}])");
  EXPECT_EQ(result.AllMatches.size(), 3U);

  EXPECT_EQ(answers.Asked.Headers,
            (std::map<std::string, std::string>{{"FromAlert", "true"}, {"X-Cache-Skip", "true"}}));
  const legacydata::DataSubQuery& asked = answers.Asked.Queries.at(0);
  // The model's interval "1m" arrives as 60000 milliseconds.
  EXPECT_EQ(std::tuple(asked.RefID, asked.MaxDataPoints, asked.IntervalMS), std::tuple("A", 1500, 60000));
  // The start "5m" lies 300 seconds before the manual clock's present time.
  EXPECT_EQ(answers.Asked.TimeRange.GetFromAsSecondsEpoch(), clock.Now().Unix() - 300);
}

TEST_F(QueryConditionTest, TellsNoDataFromNoSeries) {
  const std::string noValue = R"({"type":"no_value"})";
  const std::string above = R"({"type":"gt","params":[0]})";
  const data::FieldPtr noTimes = NewField<Time>("time");
  // NoDataFound must be true in each case; the evaluator decides whether that is also a match.
  // Without any series the match is called "NoData". An empty series gives its own name: that of
  // its value field, or that of the frame when there are only times.
  const std::tuple<data::Frames, std::string, std::string> cases[] = {
      {{}, noValue, R"([{"value":null,"metric":"NoData","tags":null}])"},
      {{}, above, "[]"},
      {{NewFrame("empty", {noTimes, NewField<double>("cpu")})},
       noValue,
       R"([{"value":null,"metric":"cpu","tags":null}])"},
      {{NewFrame("empty", {noTimes})}, noValue, R"([{"value":null,"metric":"empty","tags":null}])"},
      {{NewFrame("nothing")}, above, "[]"},
  };
  for (const auto& [frames, evaluator, matches] : cases) {
    answers.Give(frames);
    const ConditionResult result = MUST(Eval(evaluator));
    EXPECT_TRUE(result.NoDataFound) << evaluator;
    EXPECT_EQ(Show(result.EvalMatches), matches);
  }
  // This frame has a row but no times, so it is an error and not a case of "no data".
  answers.Give({NewFrame("table", {NewField<double>("cpu", {}, {1})})});
  EXPECT_FAILS(Eval(above), HasSubstr("input frame is not recognized as a time series"));
}

TEST_F(QueryConditionTest, SaysWhyItFailed) {
  const std::string above = R"({"type":"gt","params":[0]})";
  // The deadline is wrapped in another error, and must be recognised all the same and get a text
  // of its own.
  answers.Answer = errors::Format("asking: %w", ErrDeadlineExceeded);
  EXPECT_FAILS(Eval(above), "alert execution exceeded the timeout");
  answers.Answer = errors::New("out of reach");
  EXPECT_FAILS(Eval(above), "request handler error: out of reach");
  // Here the request itself succeeds, and the error sits in the result of query "A".
  answers.Answer = legacydata::DataResponse{.Results = {{"A", {.Error = errors::New("bad query")}}}};
  EXPECT_FAILS(Eval(above), HasSubstr("request handler response error {bad query"));
  // This model has no datasourceId and no uid, so the stub finds nothing for it.
  const auto elsewhere =
      MUST(NewQueryCondition(simplejson::Json(MUST(json::Unmarshal<json::Value>(
                                 R"({"query":{"params":["A","5m","now"]},"evaluator":{"type":"no_value"}})"))),
                             0));
  EXPECT_FAILS(elsewhere->Eval(ctx, evaluation, services), "could not find datasource: data source not found");
}

TEST_F(QueryConditionTest, FindsADataSourceThatWasMadeAgain) {
  const auto eval = [&](std::string_view uid) {
    // Id 6 is unknown to the stub, as if the data source had been deleted and created anew. Only
    // the uid in the query's model can still lead to it.
    const std::string model =
        text::Format(R"({"query":{"params":["A","5m","now"],"datasourceId":6,"model":{"datasource":{"uid":%q}}},)"
                     R"("evaluator":{"type":"no_value"}})",
                     uid);
    return MUST(NewQueryCondition(simplejson::Json(MUST(json::Parse(model))), 0))->Eval(ctx, evaluation, services);
  };
  EXPECT_OK(eval("r"));
  EXPECT_FAILS(eval("gone"), "could not find datasource: data source not found");
}

TEST_F(QueryConditionTest, ExplainsATestRun) {
  // The expected entries appear only with these flags in place, so they are set before Eval.
  evaluation.IsTestRun = evaluation.IsDebug = true;
  answers.Give({NewFrame("load", {NewField<Time>("time", {}, {Time::FromUnix(1)}), NewField<double>("cpu", {}, {2})})});
  MUST(Eval(R"({"type":"gt","params":[5]})"));
  std::vector<std::string> logs;
  for (const ResultLogEntry& entry : evaluation.Logs) {
    // Message and data are joined into one text. An entry without data therefore ends in "null",
    // as in "Value: 2.000null".
    logs.push_back(entry.Message + MUST(json::Marshal(entry.Data)));
  }
  // A point is written as value and then time in milliseconds: 2 at Unix second 1 becomes
  // [2,1000]. As 2 is not above 5, the last entry says false.
  EXPECT_THAT(logs,
              testing::ElementsAre(
                  HasSubstr(R"("queries":[{"datasource":{"id":7,"name":"rain"},"intervalMs":60000,)"),
                  R"(Condition[2]: Query Result{"fromDataframe":true,"series":[{"name":"cpu","points":[[2,1000]]}]})",
                  "Condition[2]: Eval: false, Metric: cpu, Value: 2.000null"));
}

}  // namespace
}  // namespace lumeris::alerting::conditions
