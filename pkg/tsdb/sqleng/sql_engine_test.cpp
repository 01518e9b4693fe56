/*
 * Drives a DataSourceHandler through QueryData, with a small dialect whose macros set up a fill or
 * crash and a transformer that marks the errors it sees. The SQLEngineTest cases share the table
 * m, which the constructor of the fixture fills, while tests that need a certain server, an
 * unreachable one or none stand on their own. Frames are mostly compared as text: Fields writes
 * the name, labels, type and cells of each field into one string.
 */
#include "pkg/tsdb/sqleng/sql_engine.h"

#include "base/json/json.h"
#include "base/sql/db.h"
#include "base/sql/testkit/databases.h"
#include "base/sql/testkit/server.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/tsdb/sqleng/macros.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::sqleng {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

/// Knows $fill(interval, value), which is its column, and $crash().
class Macros final : public SQLMacroEngine {
 public:
  Result<std::string> Interpolate(QueryJson& query, const backend::TimeRange& /*range*/,
                                  std::string_view sql) const override {
    return ReplaceMacros(sql, [&](const MacroCall& call) -> Result<std::string> {
      if (call.Name == "crash") {
        // Raises the failure instead of returning it, so it gets past the Result and has to be
        // caught by the handler.
        errors::Fail("crashed");
      }
      // Whatever the macro is called, it is read as a time group. Only the column goes into the
      // SQL, so the statement does no grouping, and the call matters for the fill it sets up in
      // the query.
      return std::string(TRY(ReadTimeGroup(call, "", "a column", query)).Column);
    });
  }
};

class Transformer final : public SqlQueryResultTransformer {
 public:
  std::span<const sqlutil::Converter> GetConverterList() const override { return {}; }
  // The prefix lets a test see whether an error went through the transformer.
  Error TransformQueryError(const Error& error) const override { return errors::Format("transformed: %w", error); }
};

Result<std::shared_ptr<DataSourceHandler>> NewHandler(const std::string& driver, const std::string& dataSource) {
  return NewQueryDataHandler({.Driver = driver,
                              .ConnectionString = driver == "mysql" ? dataSource + "&parseTime=true" : dataSource,
                              .MetricColumnTypes = {"VARCHAR"},
                              .RowLimit = 100},
                             std::make_unique<Transformer>(), std::make_unique<Macros>(), log::New("test"));
}

/// `model` has the members besides "rawSql".
backend::DataQuery Query(std::string refID, std::string_view sql, std::string_view model = "") {
  // The SQL is marshalled, so quotes in it are escaped, but `model` is pasted in as it is and must
  // therefore begin with a comma. The range runs for 30 seconds, from 12:26:40 to 12:27:10 on
  // 2020-09-13.
  return {.RefID = std::move(refID),
          .Interval = 10s,
          .TimeRange = {Time::FromUnix(1600000000), Time::FromUnix(1600000030)},
          .JSON = text::Format(R"({"rawSql":%s%s})", MUST(json::Marshal(std::string(sql))), model)};
}

constexpr std::string_view Table = R"(,"format":"table")";

class SQLEngineTest : public sql::testkit::DatabaseTest {
 protected:
  SQLEngineTest() {
    // Series a has points 20 seconds apart and b has only the first, so widening must leave a gap
    // in b, and filling at 10 seconds must add times that no row has. The last row has no `at`,
    // which puts a null into a time column.
    MUST(database.Open()->Exec(
        ctx,
        "CREATE TABLE m (time BIGINT, metric VARCHAR(9), host VARCHAR(9), value DOUBLE PRECISION, at TIMESTAMP NULL);"
        "INSERT INTO m VALUES (1600000000, 'a', 'x', 1, '2020-09-13 12:26:40'), "
        "(1600000000, 'b', 'x', 2, '2020-09-13 12:26:40'), (1600000020, 'a', 'y', 3, NULL)"));
  }

  backend::DataResponse Answer(const backend::DataQuery& query, std::map<std::string, std::string> headers = {}) {
    const backend::QueryDataRequest request{.Headers = std::move(headers), .Queries = {query}};
    // Throws if the query has no response, so this can't be used for an empty SQL text.
    return MUST(handler->QueryData(ctx, request)).Responses.at(query.RefID);
  }

  const Context ctx;
  // Member initializers run before the constructor's body, so the handler exists before the table
  // does. That works because making a handler does not connect yet.
  std::shared_ptr<DataSourceHandler> handler = MUST(NewHandler(database.Driver, database.DataSource));
};
ON_ALL_DATABASES(SQLEngineTest);

/// The fields of the only frame.
std::vector<std::string> Fields(const backend::DataResponse& response) {
  std::vector<std::string> fields;
  // Throws if the response has no frame, and does not look at frames after the first.
  for (const data::FieldPtr& field : response.Frames->at(0)->Fields) {
    fields.push_back(text::Format("%s{%s} %s %s", field->Name, field->LabelsOrEmpty(), field->Type(),
                                  data::testkit::CellsText(*field)));
  }
  return fields;
}

TEST_P(SQLEngineTest, MakesFramesOfRows) {
  // The three rows of m have two different times, which are the times of a widened frame.
  constexpr std::string_view Times = "Time{} []time.Time 2020-09-13T12:26:40Z 2020-09-13T12:27:00Z";
  // Every 10 seconds from the start of the range to its end, both included, makes four points.
  constexpr std::string_view Grid =
      "Time{} []time.Time 2020-09-13T12:26:40Z 2020-09-13T12:26:50Z 2020-09-13T12:27:00Z 2020-09-13T12:27:10Z";
  // A table keeps one time per row, the repeated one too.
  constexpr std::string_view Rows = "2020-09-13T12:26:40Z 2020-09-13T12:26:40Z 2020-09-13T12:27:00Z";
  struct Case {
    std::string_view SQL;
    std::string_view Model;
    std::vector<std::string> Fields;
  };
  // In the third case, y has no point before 12:27:00, so "previous" has nothing to repeat and
  // gives null null 3 3, while x repeats its 1 to the end. In the fourth, rows exist at the first
  // and third times, and the two between and after them get the 7. That frame has no text column
  // and is not widened, so its time field stays nullable. The last case shows that macros are
  // replaced inside SQL quotes as well.
  const Case cases[] = {
      {"SELECT time, metric, value FROM m ORDER BY time, metric",
       "",
       {std::string(Times), "a{} []*float64 1 3", "b{} []*float64 2 null"}},
      {"SELECT time, host, metric, value FROM m ORDER BY time, metric",
       R"(,"format":"time_series")",
       {std::string(Times), "value{host=x, metric=a} []*float64 1 null", "value{host=x, metric=b} []*float64 2 null",
        "value{host=y, metric=a} []*float64 null 3"}},
      {"SELECT $fill(time, 10s, previous) AS time, host AS metric, value FROM m WHERE metric = 'a' ORDER BY time",
       "",
       {std::string(Grid), "x{} []*float64 1 1 1 1", "y{} []*float64 null null 3 3"}},
      {"SELECT time, value FROM m WHERE metric = 'a' ORDER BY time",
       R"(,"fill":true,"fillInterval":10,"fillMode":"VALUE","fillValue":7)",
       {text::Replace(Grid, "[]time", "[]*time", 1), "value{} []*float64 1 7 3 7"}},
      {"SELECT value, time, at AS timeend FROM m ORDER BY time, metric",
       Table,
       {"value{} []*float64 1 2 3", text::Format("time{} []*time.Time %s", Rows),
        "timeend{} []*time.Time 2020-09-13T12:26:40Z 2020-09-13T12:26:40Z null"}},
      {"SELECT metric AS a FROM m WHERE 1 = 0", "", {"a{} []*string "}},
      {"SELECT '$__interval_ms $__interval $__unixEpochFrom() $__unixEpochTo()' AS text",
       Table,
       {"text{} []*string 10000 10s 1600000000 1600000030"}},
  };
  for (const Case& test : cases) {
    const backend::DataResponse response = Answer(Query("A", test.SQL, test.Model));
    ASSERT_FALSE(response.Error) << test.SQL << ": " << response.Error->Text();
    EXPECT_THAT(Fields(response), testing::ElementsAreArray(test.Fields)) << test.SQL;
  }
}

TEST_P(SQLEngineTest, AlertsTellSeriesApartByTheirMetric) {
  const backend::DataQuery plain = Query("A", "SELECT time, metric, value FROM m ORDER BY time, metric");
  const backend::DataQuery filled =
      Query("A", "SELECT $fill(time, 10s, previous) AS time, metric, value FROM m ORDER BY 1, 2");
  // The second query also goes through Resample, which must keep the labels and the display name.
  for (const backend::DataQuery& query : {plain, filled}) {
    const backend::DataResponse response = Answer(query, {{"FromAlert", "true"}});
    EXPECT_THAT(Fields(response), ElementsAre(HasSubstr("Time{}"), HasSubstr("a{metric=a}"), HasSubstr("b{metric=b}")));
    EXPECT_EQ(response.Frames->at(0)->Fields.at(2)->Config->DisplayNameFromDS, "b");
  }
}

TEST_P(SQLEngineTest, KeepsFailuresToTheirQueries) {
  // The cases follow the steps of a query, from the macros to the widening. Where the database
  // words the error, only the part before it is given, which is why the texts are searched and not
  // compared whole.
  const std::tuple<std::string, std::string_view, std::string> failures[] = {
      {"SELECT $fill(time)", "", "interpolation failed: transformed: macro fill needs a column"},
      {"SELECT missing FROM m", "", "db query error: transformed: "},
      {"SELECT time, time FROM m", "", "convert frame from rows error: duplicate column names"},
      {"SELECT metric AS time FROM m", Table,
       "converting time columns failed: failed to convert time column: column type \"[]*string\" is not convertible"},
      {"SELECT value FROM m", "", "db has no time column: no time column found"},
      {"SELECT time, at FROM m", "", "convert value to float failed: metricIndex 1 type []*time.Time can't be"},
      {"SELECT time, metric, value FROM m ORDER BY time DESC", "",
       "failed to convert long to wide series when converting from dataframe: long series must be sorted"},
  };
  backend::QueryDataRequest request{.Queries = {Query("good", "SELECT 1 AS one", Table), Query("empty", ""),
                                                Query("format", "SELECT 1", R"(,"format":"x")"),
                                                Query("crash", "SELECT $crash()")}};
  for (const auto& [sql, model, error] : failures) {
    // The SQL serves as the RefID, too, so that each failure can be found again among the
    // responses.
    request.Queries.push_back(Query(sql, sql, model));
  }
  const backend::Responses responses = MUST(handler->QueryData(ctx, request)).Responses;
  // One less, because the query named "empty" gets no response.
  EXPECT_THAT(responses, SizeIs(request.Queries.size() - 1));
  EXPECT_FALSE(responses.at("good").Error);
  EXPECT_EQ(responses.at("good").Frames->at(0)->Meta->ExecutedQueryString, "SELECT 1 AS one");
  EXPECT_EQ(responses.at("format").Error->Text(), "Unrecognized query model format: \"x\"");
  EXPECT_EQ(responses.at("crash").Error->Text(), "crashed");
  // A crash leaves no frame at all, unlike the failures below, which have one without fields to
  // carry the executed SQL.
  EXPECT_FALSE(responses.at("crash").Frames);
  for (const auto& [sql, model, error] : failures) {
    const backend::DataResponse& response = responses.at(sql);
    EXPECT_THAT(std::string(response.Error->Text()), HasSubstr(error));
    EXPECT_THAT(response.Frames->at(0)->Fields, SizeIs(0));
    // The only text with a dollar sign fails while its macro is expanded, so there is no executed
    // SQL to show.
    EXPECT_EQ(response.Frames->at(0)->Meta->ExecutedQueryString, sql.contains('$') ? "" : sql);
  }

  // A model that can't be read takes the whole request down, although the good query is still in
  // it.
  request.Queries.push_back({.RefID = "bad", .JSON = R"({"rawSql":1})"});
  EXPECT_FAILS(handler->QueryData(ctx, request), testing::StartsWith("error unmarshal query json: "));
}

/// More rows than anybody could read.
std::string_view EndlessRows(const std::string& driver) {
  // The sequence table of the second form comes from MariaDB's Sequence engine. The last form
  // never ends, so reading its rows to the end would hang the test.
  return driver == "postgres" ? "SELECT generate_series(1, 1000000000000) AS n"
         : driver == "mysql"  ? "SELECT seq AS n FROM seq_1_to_1000000000000"
                              : "WITH RECURSIVE s(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM s) SELECT n FROM s";
}

TEST_P(SQLEngineTest, LeavesTheRowsBeyondTheLimitUnread) {
  const backend::DataResponse response = Answer(Query("A", EndlessRows(database.Driver), Table));
  ASSERT_FALSE(response.Error) << response.Error->Text();
  // The limit is the one that NewHandler sets. Getting here at all shows that closing the rows did
  // not read the rest of them.
  EXPECT_EQ(response.Frames->at(0)->Rows(), 100);
  EXPECT_THAT(response.Frames->at(0)->Meta->Notices, SizeIs(1));
  // The first statement was cancelled halfway, and that must not spoil the pool for the next
  // query.
  EXPECT_FALSE(Answer(Query("A", "SELECT 1", Table)).Error) << "the pool goes on";
}

TEST_P(SQLEngineTest, WarnsWhenFillingFails) {
  // A step of 100 ns over 30 seconds would need 300 million points, which makes Resample fail. The
  // three rows must come back unfilled, with a notice in place of an error.
  const backend::DataResponse response =
      Answer(Query("A", "SELECT time, value FROM m ORDER BY time", R"(,"fill":true,"fillInterval":0.0000001)"));
  EXPECT_FALSE(response.Error);
  EXPECT_EQ(response.Frames->at(0)->Rows(), 3);
  EXPECT_EQ(response.Frames->at(0)->Meta->Notices.at(0).Text, "Failed to resample dataframe");
}

TEST_P(SQLEngineTest, FinishesItsQueriesWhenItIsReplaced) {
  auto instances = backend::datasource::NewInstanceManager<DataSourceHandler>(
      [&](const Context&, const backend::DataSourceInstanceSettings&) {
        return NewHandler(database.Driver, database.DataSource);
      });
  backend::PluginContext call{.DataSourceInstanceSettings = backend::DataSourceInstanceSettings{.ID = 1}};
  handler = MUST(instances.Get(ctx, call));
  // A later update time makes the manager build a new handler for the same data source.
  call.DataSourceInstanceSettings->Updated = Time::FromUnix(1);
  const std::shared_ptr<DataSourceHandler> successor = MUST(instances.Get(ctx, call));

  EXPECT_NE(successor, handler);
  // Answer still uses the replaced handler, whose pool has to stay open as long as the test holds
  // it.
  EXPECT_FALSE(Answer(Query("A", "SELECT 1", Table)).Error);
  const std::weak_ptr<DataSourceHandler> replaced = handler;
  handler.reset();
  // The test held the last reference, so the manager has let go of the old handler and its pool is
  // closed.
  EXPECT_TRUE(replaced.expired());
}

TEST(SQLEngineOnPostgresTest, RunsTheQueriesOfARequestAtOnce) {
  const sql::testkit::TestDatabase database("postgres");
  MUST(database.Open()->Exec(Context(), "CREATE SEQUENCE arrivals"));
  // Each call draws a number and then spins until a second one has been drawn. A sequence changes
  // outside of transactions, so the two sessions see each other's step at once. Run one after the
  // other, the first call would spin at last_value 1 until the timeout of 20 seconds.
  MUST(database.Open()->Exec(Context(), R"(
      CREATE FUNCTION meet() RETURNS INT AS $$
      BEGIN
        PERFORM nextval('arrivals');
        WHILE (SELECT last_value FROM arrivals) < 2 LOOP END LOOP;
        RETURN 1;
      END $$ LANGUAGE plpgsql)"));
  const auto handler = MUST(NewHandler(database.Driver, database.DataSource));
  const auto response =
      MUST(handler->QueryData(Context().WithTimeout(20s),
                              {.Queries = {Query("A", "SELECT meet()", Table), Query("B", "SELECT meet()", Table)}}));
  for (const auto& [refID, entry] : response.Responses) {
    EXPECT_FALSE(entry.Error) << entry.Error->Text();
  }
}

// A temporary table hides a real one of the same name in its own session. If the pool passed the
// connection on as it was, the second query would read the planted 3 and not the 1 of the real
// table.
TEST(SQLEngineOnServersTest, NobodyIsAnsweredByWhatAnotherHasPlanted) {
  const std::pair<std::string, std::string_view> servers[] = {
      {"postgres", "CREATE TEMP TABLE disk AS SELECT 3 AS used"},
      {"mysql", "CREATE TEMPORARY TABLE disk AS SELECT 3 AS used"}};
  for (const auto& [driver, planting] : servers) {
    const sql::testkit::TestDatabase database(driver);
    MUST(database.Open()->Exec({}, "CREATE TABLE disk AS SELECT 1 AS used"));
    const auto shared = MUST(NewHandler(driver, database.DataSource));
    const auto ask = [&](std::string_view sql) {
      return MUST(shared->QueryData({}, {.Queries = {Query("A", sql, Table)}})).Responses.at("A");
    };
    EXPECT_EQ(ask(planting).Error, std::nullopt);
    EXPECT_THAT(Fields(ask("SELECT used FROM disk")), ElementsAre(testing::EndsWith(" 1"))) << driver;
  }
}

TEST(SQLEngineFailuresTest, HidesHowTheNetworkFailed) {
  const testkit::LogCapture log;
  for (const std::string driver : {"postgres", "mysql"}) {
    // Nobody listens on a free port, so connecting fails. Making the handler still succeeds, and
    // the failure comes with the first query.
    const auto handler =
        MUST(NewHandler(driver, sql::testkit::DataSourceOf(driver, text::Format("127.0.0.1:%d", testkit::FreePort()))));
    const auto response = MUST(handler->QueryData(Context(), {.Queries = {Query("A", "SELECT 1")}}));
    // There is no "transformed: " in the message, so the transformer was not asked.
    EXPECT_EQ(response.Responses.at("A").Error->Text(),
              "db query error: failed to connect to server - please inspect Lumeris server log for details");
  }
  // One entry for each of the two drivers: the failure must be found in the log, as the message
  // promises.
  EXPECT_THAT(log.Find("query error"), SizeIs(2));
}

TEST(SQLSettingsTest, KeepTheirDefaultsAndRefuseWrongKinds) {
  // The unknown member "other" is ignored, whatever its kind, and the two numbers that the text
  // leaves out keep their defaults of 2 and 14400.
  backend::DataSourceInstanceSettings settings{.URL = "db:1",
                                               .JSONData = R"({"maxOpenConns":3,"sslmode":"disable","other":[]})"};
  const DataSourceInfo info = MUST(ReadDataSourceInfo(settings));
  EXPECT_THAT(
      (std::vector<int64_t>{info.JsonData.MaxOpenConns, info.JsonData.MaxIdleConns, info.JsonData.ConnMaxLifetime}),
      ElementsAre(3, 2, 14400));
  EXPECT_EQ(info.JsonData.Mode, "disable");
  // A number in quotes is not converted but refused.
  settings.JSONData = R"({"maxOpenConns":"3"})";
  EXPECT_FAILS(ReadDataSourceInfo(settings), testing::StartsWith("error reading settings: "));
}

}  // namespace
}  // namespace lumeris::sqleng
