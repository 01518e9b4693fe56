// Runs the commands of docs/data-sources.md as a reader would, on a server of each kind or a stand-in for it.

#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pellow/testkit/server.h"
#include "pkg/server/testkit/caller.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/server/testkit/page.h"
#include "pkg/tsdb/graphite/testkit/graphite_server.h"
#include "pkg/tsdb/influxdb/testkit/influxdb_server.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"

namespace lumeris::tessaly {
namespace {

/// Answers only a question in which `part` stands.
http::Handler StandIn(std::string part, std::string answer) {
  return [part = std::move(part), answer = std::move(answer)](http::ResponseWriter& writer, http::Request& request) {
    const std::string question = MUST(io::ReadAll(*request.Body));
    writer.WriteHeader(question.contains(part) ? http::StatusOK : http::StatusBadRequest);
    writer.Write(answer).Ignore();
  };
}

std::string AnswerWith(std::string_view values) {
  return text::Format(R"({"results":{"A":{"frames":[{"schema":...,"data":{"values":%s}}]}}})", values);
}

/// The first block of code in a language.
std::string BlockOf(std::string_view page, std::string_view language) {
  return std::string(text::Cut(text::Cut(page, text::Format("```%s\n", language)).After, "```\n").Before);
}

class DataSourcesPageTest : public testing::Test, public testkit::Installation {
 protected:
  std::string UpInTheLastHour() const {
    std::string samples = "# TYPE up gauge\n";
    for (int64_t time = recent - 3000; time <= recent; time += 60) {
      samples += text::Format("up{job=\"node\",instance=\"a\"} 1 %d\n", time);
    }
    return samples;
  }

  const int64_t recent = tasks::Clock::System().Now().Unix() - 300;
  const prometheus::testkit::PrometheusServer prometheus{{.Samples = UpInTheLastHour()}};
  const graphite::testkit::GraphiteServer graphite{text::Format(R"({"servers.a.load": [[%d, 2.5]]})", recent)};
  const testkit::InfluxDBServer influxdb;
  const sql::testkit::TestDatabase postgres{"postgres"};
  const sql::testkit::TestDatabase mysql{"mysql"};
  pellow::testkit::Server mssql{{.User = "reader", .Password = "PASSWORD"}};
  const http::testkit::TestServer flux{StandIn("aggregateWindow(every: 1m",
                                               "#datatype,string,long,dateTime:RFC3339,double,string\n"
                                               "#group,false,false,false,false,true\n"
                                               "#default,_result,,,,\n"
                                               ",result,table,_time,_value,_field\n"
                                               ",,0,2024-01-01T00:00:00Z,2.5,load\n")};
  const http::testkit::TestServer elasticsearch{
      StandIn(R"("order":{"_count":"desc"})", R"({"responses": [{"aggregations": {"2": {"buckets": [
                  {"key": "a", "doc_count": 7, "3": {"buckets": [{"key": 0, "doc_count": 7}]}}]}}}]})")};
  const http::testkit::TestServer opentsdb{
      StandIn(R"("downsample":"5m-avg")", R"([{"metric": "sys.load", "tags": {"host": "a"}, "dps": {"0": 2.5}}])")};
};

TEST_F(DataSourcesPageTest, EachExampleAnswers) {
  const std::string page = MUST(os::ReadFile("docs/data-sources.md"));
  std::vector<testkit::Step> steps = testkit::StepsOf(page);
  // The page itself has the answer of the first example.
  constexpr std::string_view Values[] = {
      R"([["PostgreSQL ..."]])", R"([["...MariaDB..."]])",      R"([["a stand-in"]])", R"([[...],[2.5]])",
      R"([[...],[2.5]])",        R"([[...],[null,...2.5...]])", R"([[0],[7]])",        R"([[0],[2.5]])",
  };
  ASSERT_EQ(steps.size(), std::size(Values) + 2);
  for (size_t i = 0; i < std::size(Values); ++i) {
    steps[i + 1].Answer = text::Concat("{\"message\":\"Datasource added\",...}\n", AnswerWith(Values[i]));
  }
  steps.back().Answer = R"({"results":{"A":...,"B":...[[1]]...,"C":...[[0]]...}})";
  influxdb.Write(text::Format("cpu,host=a usage=2.5 %d", recent), "s");
  mssql.Always("SELECT @@version AS version",
               pellow::testkit::Table({{"version", pellow::testkit::types::NVarChar(20)}}).Answer({{"a stand-in"}}));

  // The page's query is for all SQL databases.
  for (const auto& [database, uid, type] :
       {std::tuple(&postgres, "shop", "timestamp"), std::tuple(&mysql, "stock", "datetime")}) {
    const std::string time = Time::FromUnix(recent).UTC().Format("%Y-%m-%d %H:%M:%S");
    MUST(database->Open()->Exec(
        {}, text::Format("CREATE TABLE samples (created %s, host varchar(9), celsius float);"
                         "INSERT INTO samples VALUES ('%s', 'a', 20), ('%s', 'a', 21), ('%s', 'b', 30)",
                         type, time, time, time)));
    steps.push_back({text::Format(R"(ask --json '{"from": "now-1h", "to": "now", "queries": [{"refId": "A",
        "datasource": {"uid": "%s"}, "rawSql": %q}]}' localhost:3000/api/ds/query)"
                                  "\n",
                                  uid, text::ReplaceAll(BlockOf(page, "sql"), "\n", " ")),
                     AnswerWith("[[...],[20.5],[30]]")});
  }

  const auto server = Start(Server());
  testkit::Places places;
  places.Add("localhost:3000", address);
  places.Add("admin:PASSWORD", "admin:admin");
  places.Add("http://localhost:9090", prometheus.URL());
  for (const auto& [port, database, name] :
       {std::tuple("5432", &postgres, "shop"), std::tuple("3306", &mysql, "stock")}) {
    places.Add(text::Format(R"("localhost:%s", "database": "%s",
  "user": "reader", "secureJsonData": {"password": "PASSWORD"})",
                            port, name),
               text::Format(R"("%s", "database": "%s", "user": "%s")", database->Host, database->Name, database->User));
  }
  places.Add("localhost:1433", text::Format("%s:%d", mssql.Host(), mssql.Port()));
  // On the page, Flux and InfluxDB have the same address.
  places.Add(R"("Flux", "type": "influxdb", "access": "proxy", "url": "http://localhost:8086")",
             text::Format(R"("Flux", "type": "influxdb", "access": "proxy", "url": "%s")", flux.URL()));
  places.Add("http://localhost:8086", influxdb.URL());
  places.Add(R"("database": "telemetry")", R"("database": "metrics")");
  places.Add("http://localhost:8080", graphite.URL());
  places.Add("http://localhost:9200", elasticsearch.URL());
  places.Add("http://localhost:4242", opentsdb.URL());
  testkit::ExpectAnswers(steps, places);

  home.Write("conf/provisioning/datasources/page.yaml", places.ToHere(BlockOf(page, "yaml")));
  testkit::Caller admin = testkit::Caller("http://" + address).WithBasicAuth("admin", "admin");
  EXPECT_THAT(admin.Post("/api/admin/provisioning/datasources/reload", ""), testkit::Answered(200));
  EXPECT_THAT(admin.Get("/api/datasources/uid/metrics"), testkit::Answered(200, R"({"readOnly": true})"));
  Stop(*server);
}

}  // namespace
}  // namespace lumeris::tessaly
