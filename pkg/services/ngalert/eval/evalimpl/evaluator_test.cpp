/*
 * Tests evaluations from queries to results against the services of a test console, with its
 * built-in test data and once with a PostgreSQL table. The fixture adds the data source td, and
 * `Eval` takes the last of the queries as the condition. Helpers such as `Hosts`, `Mean` and
 * `Math` build chains in which host a ends above the limit of 5 and host b below. Two tests make
 * an evaluator of their own to replace one dependency, with a data source cache that hangs or a
 * back end that throws.
 */
#include "pkg/services/ngalert/eval/evalimpl/evaluator.h"

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/nodes.h"
#include "pkg/expr/service.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::ngalert::eval {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::Pair;
using testing::SizeIs;

models::AlertQuery Query(std::string refID, std::string dataSource, std::string model) {
  return {.RefID = std::move(refID),
          .QueryType = {},
          .RelativeTimeRange = {.From = 10min, .To = 0s},
          .DatasourceUID = std::move(dataSource),
          .Model = {std::move(model)}};
}

// Makes one number of each series, since a condition refuses raw time series.
models::AlertQuery Mean(std::string refID, std::string_view of) {
  return Query(std::move(refID), "__expr__",
               text::Format(R"({"type": "reduce", "reducer": "mean", "expression": "%s"})", of));
}

models::AlertQuery Math(std::string refID, std::string_view expression) {
  return Query(std::move(refID), "__expr__", text::Format(R"({"type": "math", "expression": "%s"})", expression));
}

// Unlike `Math`, gives one result for all series together, with the matches listed in its frame.
models::AlertQuery Classic(std::string refID, std::string_view of) {
  return Query(std::move(refID), "__expr__",
               text::Format(R"({"type": "classic_conditions", "conditions": [{"query": {"params": ["%s"]},
                                "reducer": {"type": "avg"}, "evaluator": {"type": "gt", "params": [5]}}]})",
                            of));
}

/// Two series of the built-in test data: that of host a is always 7, that of b always 1.
models::AlertQuery Hosts(std::string refID) {
  return Query(std::move(refID), "td", R"({"scenarioId": "predictable_csv_wave", "csvWave": [
      {"timeStep": 10, "valuesCSV": "7", "labels": "host=a"}, {"timeStep": 10, "valuesCSV": "1", "labels": "host=b"}]})");
}

// Members are made in the order of their declaration, which matters here: `now` and `evaluator`
// take what they need from `console`.
class EvaluatorTest : public testing::Test {
 protected:
  EvaluatorTest() { AddDataSource({.Name = "td", .Type = "testdata", .Uid = "td"}); }

  void AddDataSource(datasources::AddDataSourceCommand command) {
    command.OrgId = testkit::MainOrgID;
    command.Access = datasources::DsAccess("proxy");
    MUST(console.Services().DataSources->AddDataSource(ctx, command));
  }

  Results Eval(const std::vector<models::AlertQuery>& queries) {
    // `back()` needs at least one query; put the one to be judged last.
    return evaluator.ConditionEval(ctx, user, models::Condition{queries.back().RefID, queries}, now);
  }

  const Context ctx;
  testkit::Console console;
  const user::SignedInUser user{.OrgID = testkit::MainOrgID};
  const Time now = console.Clock.Now();
  EvaluatorImpl evaluator{{.Cfg = *console.Services().Cfg,
                           .DataSourceCache = *console.Services().DataSourceCache,
                           .ExpressionService = *console.Services().Expressions,
                           .Clock = console.Clock}};
};

TEST_F(EvaluatorTest, GivesEachSeriesItsOwnResult) {
  // Sets the clock apart from `now`, so that the check of `EvaluatedAt` can tell the two.
  console.Clock.Advance(2s);
  const Results results = Eval({Hosts("A"), Mean("B", "A"), Math("C", "$B > 5")});
  ASSERT_THAT(results, SizeIs(2));
  // 7 > 5 gives 1, which alerts; for host b, 1 > 5 gives 0, which is normal.
  EXPECT_EQ(results[0].State, State::Alerting);
  EXPECT_EQ(results[0].Instance, (data::Labels{{"host", "a"}}));
  // Lists the reduced and the computed number; the time series of A is no single number and is
  // left out.
  EXPECT_EQ(results[0].EvaluationString, "[ var='B' labels={host=a} value=7 ], [ var='C' labels={host=a} value=1 ]");
  EXPECT_EQ(results[0].EvaluatedAt, now);
  EXPECT_EQ(results[1].State, State::Normal);
  EXPECT_EQ(results[1].Values.at("B").Value, 1);
  EXPECT_FALSE(results.HasErrors());

  const Results classic = Eval({Hosts("A"), Classic("B", "A")});
  ASSERT_THAT(classic, SizeIs(1));
  EXPECT_EQ(classic[0].State, State::Alerting);
  EXPECT_THAT(classic[0].EvaluationString, HasSubstr("labels={host=a} value=7 ]"));
}

// Without rows, a query must end as `NoData` and not as an error, whatever its columns, its format
// and the expressions after it. Six column lists and two formats make twelve pairs, of which two
// are skipped; with two chains of expressions for each, that makes 20 evaluations.
TEST_F(EvaluatorTest, AnEmptyTableGivesNoData) {
  const sql::testkit::TestDatabase database("postgres");
  const std::unique_ptr<sql::DB> db = database.Open();
  MUST(db->Exec(ctx, "CREATE TABLE events (at timestamptz, host text, size int, load float8)"));
  AddDataSource({.Name = "pg",
                 .Type = "postgres",
                 .Url = database.Host,
                 .Database = database.Name,
                 .User = database.User,
                 .JsonData = MUST(simplejson::NewJson(R"({"sslmode": "disable"})")),
                 .Uid = "pg"});
  for (const std::string_view columns : {"load", "at AS time, load", "at AS time, size", "at AS time, host, load",
                                         "at AS time, host AS metric, load", "host, count(*)"}) {
    for (const std::string_view format : {"time_series", "table"}) {
      if (format == "time_series" && !columns.starts_with("at")) {
        continue;  // Such a query is wrong whatever it finds.
      }
      // PostgreSQL demands the grouping beside `host`, and with it an empty table gives no row at
      // all, where a bare count would give a 0.
      const models::AlertQuery query =
          Query("A", "pg",
                text::Format(R"({"format": "%s", "rawSql": "SELECT %s FROM events%s"})", format, columns,
                             columns.ends_with("(*)") ? " GROUP BY host" : ""));
      for (const std::vector<models::AlertQuery>& queries :
           {std::vector{query, Mean("B", "A"), Math("C", "$B > 5")}, std::vector{query, Classic("C", "A")}}) {
        const Results results = Eval(queries);
        // `Each` accepts an empty list, so this must be checked on its own.
        EXPECT_THAT(results, Not(testing::IsEmpty()));
        EXPECT_THAT(results, Each(Field(&Result::State, State::NoData)))
            << format << ": " << columns << ": " << (results[0].Error ? results[0].Error->Text() : "");
      }
    }
  }

  MUST(db->Exec(ctx, "INSERT INTO events VALUES (now(), 'a', 1, 7), (now(), 'b', 1, 1)"));
  // Both rows have the same `now()`, so the second sort key decides that a comes before b. The
  // column called metric becomes the label of the series.
  const std::string_view sql = "SELECT at AS time, host AS metric, load FROM events ORDER BY 1, 2";
  const Results results = Eval({Query("A", "pg", text::Format(R"({"format": "time_series", "rawSql": "%s"})", sql)),
                                Mean("B", "A"), Math("C", "$B > 5")});
  ASSERT_THAT(results, SizeIs(2));
  EXPECT_EQ(results[0].Instance, (data::Labels{{"metric", "a"}}));
  EXPECT_EQ(results[0].State, State::Alerting);
  EXPECT_EQ(results[1].State, State::Normal);
}

TEST_F(EvaluatorTest, FailuresAreResults) {
  // In the first case the condition B doesn't use A, yet A's broken model fails the whole
  // evaluation.
  const std::pair<std::vector<models::AlertQuery>, std::string_view> cases[] = {
      {{Query("A", "td", "[]"), Math("B", "1")},
       "failed to get query model from 'A': failed to unmarshal query model: it is no object but of type array"},
      {{Query("A", "", "{}")}, "failed to build query 'A': can not get data source by uid, uid is empty"},
      {{Query("A", "gone", "{}")}, "failed to build query 'A': data source not found"},
      {{Math("A", "$B")}, "unable to find dependent node 'B'"},
      {{Query("A", "td", R"({"scenarioId": "random_walk_with_error"})")}, "failed to execute query A: "},
  };
  for (const auto& [queries, error] : cases) {
    const Results results = Eval(queries);
    ASSERT_THAT(results, SizeIs(1));
    EXPECT_TRUE(results.HasErrors());
    // Compares the beginning alone, as the last case leaves open what the data source says.
    EXPECT_THAT(std::string(results[0].Error->Text()),
                testing::StartsWith(text::Concat("failed to execute conditions: ", error)));
    EXPECT_EQ(results[0].EvaluatedAt, now);
  }
}

TEST_F(EvaluatorTest, BlamesADataSourceThatIsGoneButNotForTheConsolesDatabase) {
  const auto blamed = [&] {
    const Results results = Eval({Mean("B", "A"), Query("A", "gone", "{}")});
    const auto* failure = results.at(0).Error->As<expr::QueryError>();
    return failure != nullptr ? failure->Text() : "";
  };
  EXPECT_EQ(blamed(), "failed to execute query A: data source not found");
  // Without its table the database fails in another way than by not finding the data source. This
  // uid was never read with success, so there is nothing earlier to go on with and the failure
  // shows.
  MUST(console.Services().SQLStore->FromSession(
      ctx, [](db::DBSession& session) { return session.Exec("ALTER TABLE data_source RENAME TO hidden"); }));
  EXPECT_EQ(blamed(), "");
}

TEST_F(EvaluatorTest, GoesOnWithDataSourcesAsTheyLastWereWhileTheDatabaseIsAway) {
  const auto rename = [&](std::string_view from, std::string_view to) {
    MUST(console.Services().SQLStore->FromSession(ctx, [&](db::DBSession& session) {
      return session.Exec(text::Format("ALTER TABLE %s RENAME TO %s", from, to));
    }));
  };
  const auto states = [&] {
    console.Clock.Advance(1min);
    std::string found;
    for (const Result& result : Eval({Hosts("A"), Mean("B", "A"), Math("C", "$B > 5")})) {
      found += text::Concat(result.Error ? result.Error->Text() : String(result.State), "; ");
    }
    return found;
  };
  EXPECT_EQ(states(), "Alerting; Normal; ");
  // The first evaluation has read td, so this one goes on with what `lastRead` holds.
  rename("data_source", "hidden");
  EXPECT_EQ(states(), "Alerting; Normal; ");

  // With the table back, the evaluation learns of the deletion and forgets td. When the table goes
  // again, nothing is left to stand in.
  rename("hidden", "data_source");
  MUST(console.Services().DataSources->DeleteDataSource(ctx, {.UID = "td", .Name = "td", .OrgID = testkit::MainOrgID}));
  EXPECT_THAT(states(), HasSubstr("data source not found"));
  rename("data_source", "hidden");
  EXPECT_THAT(states(), HasSubstr("failed to build query 'A'"));  // It doesn't come back.
}

/// The console's data sources behind a database that may hang. Notes until when a caller would wait for each.
class HangingDataSources final : public datasources::CacheService {
 public:
  explicit HangingDataSources(CacheService& real) : real(real) {}

  lumeris::Result<datasources::DataSourcePtr> GetDatasource(const Context&, int64_t, const user::SignedInUser&,
                                                            bool) override {
    errors::Fail("not asked for");
  }

  // Notes the deadline first, so that a failed call leaves it too. When `Hangs` is set it doesn't
  // wait but returns at once what a wait would end with, which keeps the test quick.
  lumeris::Result<datasources::DataSourcePtr> GetDatasourceByUID(const Context& asking, std::string_view uid,
                                                                 const user::SignedInUser& user,
                                                                 bool skipCache) override {
    WaitsUntil[std::string(uid)] = asking.Deadline();
    return Hangs ? ErrDeadlineExceeded : real.GetDatasourceByUID(asking, uid, user, skipCache);
  }

  bool Hangs = false;
  std::map<std::string, Instant> WaitsUntil;

 private:
  CacheService& real;
};

TEST_F(EvaluatorTest, AllKnownDataSourcesOfARuleWaitTogetherForADatabaseThatHangs) {
  AddDataSource({.Name = "second", .Type = "testdata", .Uid = "second"});
  HangingDataSources sources(*console.Services().DataSourceCache);
  EvaluatorImpl own{{.Cfg = *console.Services().Cfg,
                     .DataSourceCache = sources,
                     .ExpressionService = *console.Services().Expressions,
                     .Clock = console.Clock}};
  std::vector<models::AlertQuery> queries{Query("A", "td", "{}"), Query("B", "second", "{}")};
  // Lets `own` remember both data sources; without this first run the next would fail.
  ASSERT_OK(own.QueriesAndExpressionsEval(ctx, user, queries, now));
  sources.Hangs = true;
  EXPECT_OK(own.QueriesAndExpressionsEval(ctx, user, queries, now));
  // Comes last because `BuildRequest` stops at the first failure: by then A and B have noted their
  // deadlines in the same run.
  queries.push_back(Query("C", "never read", "{}"));
  EXPECT_FAILS(own.QueriesAndExpressionsEval(ctx, user, queries, now), ErrDeadlineExceeded);
  // One limit for all known data sources gives equal deadlines; the one never read may use the
  // longer time of the whole evaluation.
  EXPECT_EQ(sources.WaitsUntil["td"], sources.WaitsUntil["second"]);
  EXPECT_LT(sources.WaitsUntil["td"], sources.WaitsUntil["never read"]);
}

TEST_F(EvaluatorTest, ReturnsTheFramesOfQueriesThatAreNotHidden) {
  models::AlertQuery hidden = Hosts("A");
  // Position 1 is just behind the opening brace, so the model stays valid JSON and begins with the
  // new member.
  hidden.Model.Text.insert(1, R"("hide": true, )");
  const auto answer = MUST(evaluator.QueriesAndExpressionsEval(ctx, user, {hidden, Mean("B", "A")}, now));
  // A is missing from the answer although B was reduced from it: its first series has the mean 7.
  ASSERT_THAT(answer.Responses, ElementsAre(Pair("B", testing::_)));
  EXPECT_EQ(data::testkit::CellsText(*answer.Responses.at("B").Frames->at(0)->Fields.at(0)), "7");
}

TEST_F(EvaluatorTest, ValidatesWithoutQueryingDataSources) {
  // The first data source would answer with a server error, so success shows that it wasn't
  // queried. In the fourth case B is given before A, but the message lists the nodes in the order
  // of the pipeline, where A precedes B as its input.
  const std::tuple<std::string, std::vector<models::AlertQuery>, std::string_view> cases[] = {
      {"B", {Query("A", "td", R"({"scenarioId": "server_error_500"})"), Mean("B", "A")}, "(no error)"},
      {"B", {}, "expression list is empty. must be at least 1 expression"},
      {"", {Hosts("A")}, "condition must not be empty"},
      {"C", {Mean("B", "A"), Hosts("A")}, "condition C does not exist, must be one of [A B]"},
      {"A", {Query("A", "", "{}")}, "failed to build query 'A': can not get data source by uid, uid is empty"},
      {"A", {Math("A", "$B")}, "unable to find dependent node 'B'"},
  };
  for (const auto& [refID, queries, error] : cases) {
    EXPECT_EQ(testkit::ErrorText(evaluator.Validate(ctx, user, {refID, queries})), error);
  }
}

TEST_F(EvaluatorTest, ABackEndThatThrowsOrTimesOutGivesAnErrorResult) {
  std::optional<backend::QueryDataRequest> asked;
  backend::QueryDataHandlerFunc backEnd([&](const Context& asking, const backend::QueryDataRequest& request) {
    asked = request;
    console.Clock.Advance(2s);
    if (request.Queries.at(0).JSON.find("wait") != std::string::npos) {
      return lumeris::Result<backend::QueryDataResponse>(asking.Check().Err());
    }
    errors::Fail("row 3 is not there");
  });
  // A copy that the test may change. The evaluator holds a reference to it, so the new timeout
  // below takes effect without a new evaluator.
  setting::Cfg cfg = *console.Services().Cfg;
  prom::Registry metrics;
  const expr::Service expressions{{.Cfg = cfg,
                                   .BackEnds = backEnd,
                                   .DataSources = *console.Services().DataSources,
                                   .Metrics = metrics,
                                   .Clock = console.Clock}};
  EvaluatorImpl own{{.Cfg = cfg,
                     .DataSourceCache = *console.Services().DataSourceCache,
                     .ExpressionService = expressions,
                     .Clock = console.Clock}};
  const testkit::LogCapture log;
  console.Clock.Advance(8s);  // The evaluation begins late.
  // An interval of 1e300 ms is far beyond what a duration can hold; the check of `Interval` below
  // makes sure that it comes out huge and not wrapped round to something small or negative.
  const models::Condition condition{"A", {Query("A", "td", R"({"intervalMs": 1e300})")}};
  const Results results = own.ConditionEval(ctx, user, condition, now);
  EXPECT_EQ(results.at(0).Error->Text(),
            "failed to execute conditions: alert rule panic; please check the logs for the full stack");
  // The 2 s that the back end takes, without the 8 s of delay.
  EXPECT_EQ(results.at(0).EvaluationDuration, 2s);
  EXPECT_THAT(log.Find("alert rule panic"), ElementsAre(Contains(Pair("error", "row 3 is not there"))));
  // The stack leads to where the exception was thrown, the function above, and not just to where
  // it was caught.
  EXPECT_THAT(log.Find("alert rule panic").at(0).at("stack"), HasSubstr("evaluator_test.cpp"));

  EXPECT_THAT(asked->Headers, ElementsAre(Pair("FromAlert", "true"), Pair("X-Cache-Skip", "true")));
  EXPECT_EQ(asked->Queries.at(0).TimeRange.From, now - 10min);
  EXPECT_EQ(asked->Queries.at(0).TimeRange.To, now);
  EXPECT_EQ(asked->Queries.at(0).MaxDataPoints, 43200);
  EXPECT_GT(asked->Queries.at(0).Interval, 365 * 24h);

  // With no time at all the context is over from the start. The error wraps its cause, so `Is`
  // finds it beneath the added text.
  cfg.UnifiedAlerting.EvaluationTimeout = 0s;
  EXPECT_TRUE(own.ConditionEval(ctx, user, condition, now).at(0).Error->Is(ErrDeadlineExceeded));
}

TEST(EvaluationResultsTest, MakeATable) {
  // Columns are made for the label names of all results, and a result without the label has an
  // empty cell. The second result has an error and a text, of which Info shows the error.
  const Results results{
      {.Instance = {{"host", "a"}}, .State = State::Alerting, .EvaluationString = "[ var='B' ]"},
      {.Instance = {{"zone", "1"}}, .State = State::Error, .Error = errors::New("down"), .EvaluationString = "x"},
      {.State = State::NoData}};
  const data::Frame frame = results.AsDataFrame();
  EXPECT_EQ(frame.Name, "evaluation results");
  std::vector<std::string> columns;
  for (const data::FieldPtr& field : frame.Fields) {
    columns.push_back(text::Format("%s: %s", field->Name, text::Join(field->Cells<std::string>(), "|")));
  }
  EXPECT_THAT(columns,
              ElementsAre("host: a||", "zone: |1|", "State: Alerting|Error|NoData", "Info: [ var='B' ]|down|"));
}

}  // namespace
}  // namespace lumeris::ngalert::eval
