/*
 * Tests the service against a real InfluxDB, against a peer that records requests and replays a
 * given body, and through the HTTP interface of the whole server. The base fixture owns the
 * settings, clock, clients and service; Ask and Health pass on the settings as they are at that
 * moment, so a test edits them or the peer between calls. The scripted fixtures cover what a real
 * server can't show, such as exact URLs, headers and error bodies.
 */
#include "pkg/tsdb/influxdb/influxdb.h"

#include "base/http/testkit/peer.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/quote.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/tsdb/influxdb/testkit/influxdb_server.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::influxdb {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The range of 1000 to 2000 seconds covers the points that RealInfluxDB writes, and the interval
// is what "auto" grouping resolves to.
backend::DataQuery NewQuery(std::string refID, std::string json) {
  return {.RefID = std::move(refID),
          .Interval = 10s,
          .TimeRange = {.From = Time::FromUnix(1000), .To = Time::FromUnix(2000)},
          .JSON = std::move(json)};
}

class InfluxDB : public testing::Test {
 protected:
  InfluxDB() { settings.Database = "metrics"; }

  backend::PluginContext Caller() {
    // Moving the time of the last update makes the settings count as changed, so that a test's
    // edits reach the service.
    settings.Updated += 1s;
    backend::PluginContext caller;
    caller.DataSourceInstanceSettings = settings;
    return caller;
  }

  Result<backend::Responses> Ask(std::vector<backend::DataQuery> queries) {
    // TRY hands on the failure of a whole request, while the failure of one query stays inside its
    // response. Tests check the two differently.
    return TRY(service.QueryData({}, {.PluginContext = Caller(), .Headers = {}, .Queries = std::move(queries)}))
        .Responses;
  }

  /// "OK: ..." or "ERROR: ...".
  std::string Health() {
    // MUST fits here because CheckHealth reports even a broken data source as a result.
    const backend::CheckHealthResult result = MUST(service.CheckHealth({}, {.PluginContext = Caller(), .Headers = {}}));
    return text::Format("%s: %s", result.Status, result.Message);
  }

  backend::DataSourceInstanceSettings settings{.JSONData = "{}", .Updated = Time::FromUnix(0)};
  // The service keeps references to the clock and the clients, so both stand before it: members
  // are built in this order and destroyed in reverse.
  testkit::ManualClock clock;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  Service service{*clients, clock};
};

class RealInfluxDB : public InfluxDB {
 protected:
  static void SetUpTestSuite() {
    influxd = std::make_unique<testkit::InfluxDBServer>();
    // Times are in milliseconds, so 1000000 is second 1000. The third host holds a quote, a blank
    // and a backslash to try the escaping; the backslash before the blank belongs to the line
    // protocol and not to the value. The tests share these points and only read them.
    influxd->Write(
        "cpu,host=a used=1,text=\"x\" 1000000\n"
        "cpu,host=a used=3,text=\"y\" 1005000\n"
        "cpu,host=b used=5 1010000\n"
        "cpu,host=it's\\ C:\\dir used=7 1010000\n"
        "mem free=1i 1000000\n",
        "ms");
  }
  static void TearDownTestSuite() { influxd.reset(); }

  RealInfluxDB() { settings.URL = influxd->URL(); }

  static inline std::unique_ptr<testkit::InfluxDBServer> influxd;
};

TEST_F(RealInfluxDB, AnswersTheQueriesOfARequestAtOnce) {
  // Both methods must lead to the same answers, so the whole check runs once for each.
  for (const std::string method : {"GET", "POST"}) {
    settings.JSONData = text::Format(R"({"httpMode": "%s"})", method);
    const backend::Responses responses = MUST(Ask({
        NewQuery("A", R"({"measurement": "cpu", "alias": "$tag_host $col",
                          "select": [[{"type": "field", "params": ["used"]}, {"type": "mean"}],
                                     [{"type": "field", "params": ["used"]}, {"type": "count"}]],
                          "tags": [{"key": "host", "value": "/^[ab]$/"}],
                          "groupBy": [{"type": "time", "params": ["auto"]}, {"type": "tag", "params": ["host"]},
                                      {"type": "fill", "params": ["none"]}]})"),
        NewQuery("B", R"({"rawQuery": true, "query": "SELECT text, used FROM cpu WHERE $timeFilter AND host = 'a'"})"),
        NewQuery("C", R"({"rawQuery": true, "query": "SHOW TAG VALUES FROM cpu WITH KEY = host"})"),
        NewQuery("D", R"({"rawQuery": true, "query": "SHOW MEASUREMENTS"})"),
        NewQuery("E", R"({"rawQuery": true, "query": "SELECT mean(text) FROM cpu"})"),
    }));

    std::vector<std::string> series;
    for (const std::string id : {"A", "B", "C", "D"}) {
      ASSERT_FALSE(responses.at(id).Error) << responses.at(id).Error->Text();
      // The last field holds the values, as time comes first where there is one.
      for (const data::FramePtr& frame : *responses.at(id).Frames) {
        series.push_back(text::Format("%s: %s", frame->Name, data::testkit::CellsText(*frame->Fields.back())));
      }
    }
    // Host a has the values 1 and 3 at seconds 1000 and 1005, which share one group of 10 seconds:
    // mean 2, count 2. Host b has a single 5. The pattern /^[ab]$/ leaves out the third host,
    // which C still lists.
    EXPECT_THAT(series, ElementsAre("a mean: 2", "a count: 2", "b mean: 5", "b count: 1", "cpu.text: x y",
                                    "cpu.used: 1 3", "cpu: a b it's C:\\dir", "measurements: cpu mem"));
    // Second 1000 is 16 minutes and 40 seconds after the epoch.
    EXPECT_EQ(data::testkit::CellsText(*responses.at("B").Frames->at(0)->Fields[0]),
              "1970-01-01T00:16:40Z 1970-01-01T00:16:45Z");
    // The grouping "auto" has become the query's interval of 10s, and the range is written in
    // milliseconds.
    EXPECT_EQ(responses.at("A").Frames->at(0)->Meta->ExecutedQueryString,
              R"(SELECT mean("used"), count("used") FROM "cpu" WHERE "host" =~ /^[ab]$/ AND )"
              R"(time >= 1000000ms and time <= 2000000ms GROUP BY time(10s), "host" fill(none))");
    // The server can't average text. The error belongs to E alone, though all five statements went
    // in one request.
    EXPECT_THAT(std::string(responses.at("E").Error->Text()), HasSubstr("unsupported mean iterator type"));

    EXPECT_EQ(Health(), "OK: datasource is working. 2 measurements found");
  }
}

TEST_F(RealInfluxDB, CommentsShiftNoAnswers) {
  std::vector<backend::DataQuery> queries;
  // The first two texts hold no statement and are left out. The third ends in a line comment that
  // would swallow the fourth if the semicolon followed on the same line.
  for (const std::string_view text : {"-- SHOW DATABASES", " ;\n/* a ** b\n*/", "SHOW MEASUREMENTS -- all of them",
                                      "/* a */ SHOW TAG KEYS /* b */"}) {
    // The id is the query's index, since the size is read before the query is added.
    queries.push_back(NewQuery(text::Format("%d", queries.size()),
                               text::Format(R"({"rawQuery": true, "query": %s})", text::Quote(text))));
  }
  const backend::Responses responses = MUST(Ask(queries));
  // Had the empty texts been sent, these two answers would have moved to other ids.
  ASSERT_THAT(responses, ElementsAre(testing::Key("2"), testing::Key("3")));
  EXPECT_EQ(data::testkit::CellsText(*responses.at("2").Frames->at(0)->Fields[0]), "cpu mem");
  EXPECT_EQ(data::testkit::CellsText(*responses.at("3").Frames->at(0)->Fields[0]), "host");
  // A request of comments alone succeeds with no responses at all.
  EXPECT_THAT(MUST(Ask({queries[0]})), IsEmpty());
}

TEST_F(RealInfluxDB, ATagsValueStaysAValue) {
  const auto find = [&](std::string_view host) {
    // Built as JSON values and not by formatting text, so that quotes and backslashes in the host
    // reach the service unchanged.
    const json::Value model =
        json::Value::Object({{"measurement", "cpu"},
                             {"select", MUST(json::Parse(R"([[{"type": "field", "params": ["used"]}]])"))},
                             {"tags", json::Value::Array({json::Value::Object({{"key", "host"}, {"value", host}})})}});
    const backend::DataResponse response = MUST(Ask({NewQuery("A", MUST(json::Marshal(model)))})).at("A");
    // Field 0 is the time and field 1 the value of "used".
    return response.Error             ? std::string(response.Error->Text())
           : response.Frames->empty() ? "nothing"
                                      : data::testkit::CellsText(*response.Frames->at(0)->Fields.at(1));
  };
  EXPECT_EQ(find("it's C:\\dir"), "7");
  // Unescaped, the quote would end the string and the rest would become a condition that finds
  // host a. As a plain value it matches no host.
  EXPECT_EQ(find("x' OR \"host\" = 'a"), "nothing");
  // Here a backslash stands before the quote. Escaping the quote alone would give x\\', an escaped
  // backslash and then a closing quote, so backslashes need escaping as well.
  EXPECT_EQ(find("x\\' OR \"host\" = 'a"), "nothing");
}

/// Played by the test, for what only shows on the wire.
class ScriptedInfluxDB : public InfluxDB {
 protected:
  // The peer is a member and already listens when this body runs, so its address is known.
  ScriptedInfluxDB() { settings.URL = "http://" + peer.Address(); }

  // By default it gives a valid InfluxQL answer without results.
  http::testkit::Peer peer{R"({"results": []})"};
};

TEST_F(ScriptedInfluxDB, QueriesTravelTogether) {
  const std::vector<backend::DataQuery> queries{NewQuery("A", R"({"rawQuery": true, "query": "a b"})"),
                                                NewQuery("B", R"({"rawQuery": true, "query": "c"})")};
  const testkit::LogCapture log;
  // The URL carries what CreateRequest must deal with: a password, a doubled and a trailing slash,
  // a database to be overridden and a parameter to be kept.
  settings.URL = text::Format("http://ann:secret@%s/base//x/?db=other&pretty=true", peer.Address());
  EXPECT_THAT(MUST(Ask(queries)), IsEmpty());
  EXPECT_EQ(peer.Asked.Method, "GET");
  // The two statements arrive as "a b;c;", with the blank encoded as + and each semicolon as %3B.
  EXPECT_EQ(peer.Asked.RequestURI, "/base/x/query?db=metrics&epoch=ms&pretty=true&q=a+b%3Bc%3B");
  EXPECT_EQ(peer.Asked.Header.Get("User-Agent"), "Zephrin");
  // Only the password differs from the URL that was asked for.
  EXPECT_EQ(log.Find("Influxdb request").at(0).at("url"),
            text::Format("http://ann:xxxxx@%s%s", peer.Address(), peer.Asked.RequestURI));
  EXPECT_THAT(text::Join(log.Lines(), "\n"), testing::Not(HasSubstr("secret")));

  settings.URL = "http://" + peer.Address();
  settings.JSONData = R"({"httpMode": "POST"})";
  MUST(Ask(queries));
  EXPECT_EQ(peer.Asked.Method, "POST");
  // In POST mode the statement is missing from the URL and stands in the body instead.
  EXPECT_EQ(peer.Asked.RequestURI, "/query?db=metrics&epoch=ms");
  EXPECT_EQ(peer.Asked.Header.Get("Content-Type"), "application/x-www-form-urlencoded");
  EXPECT_EQ(peer.AskedBody, "q=a+b%3Bc%3B");
}

TEST_F(ScriptedInfluxDB, WhatFailsBeforeTheAnswerFailsTheRequest) {
  const backend::DataQuery good = NewQuery("A", R"({"rawQuery": true, "query": "a"})");
  EXPECT_FAILS(Ask({good, NewQuery("B", "[")}), "couldn't unmarshal query");
  // The good query came first and still wasn't sent, because all queries are parsed before the
  // request goes out.
  EXPECT_TRUE(peer.Asked.RequestURI.empty());

  peer.Status = 401;
  EXPECT_FAILS(Ask({good}), "InfluxDB returned error status: 401 Unauthorized");
  EXPECT_EQ(Health(), "ERROR: error reading InfluxDB. Status Code: 401 ");
  peer.Status = 200;
  peer.Body = R"({"error": "x"})";
  // An answer without "results" gives no entry for the check's query, which counts as empty and
  // not as failed.
  EXPECT_EQ(Health(), "ERROR: error connecting influxDB influxQL ");
  peer.Body = R"({"results": [{"error": "no database"}]})";
  EXPECT_EQ(Health(), "ERROR: no database error reading influxDB");

  // Each setting breaks both calls with the same error. Health starts with that error and ends
  // with the step at which it occurred.
  struct {
    std::string Settings;
    std::string Error;
    std::string Health;
  } const cases[] = {
      {R"({"httpMode": "get"})", "'httpMode' should be either 'GET' or 'POST'",
       " error creating influxDB healthcheck request"},
      {R"({"maxSeries": "many"})", "error reading settings: ", " error getting datasource info"},
  };
  for (const auto& [json, error, health] : cases) {
    // The comparison of methods is exact, so the lower-case "get" is refused.
    settings.JSONData = json;
    EXPECT_FAILS(Ask({good}), testing::StartsWith(error));
    EXPECT_THAT(Health(), testing::AllOf(testing::StartsWith("ERROR: " + error), testing::EndsWith(health)));
  }
  settings.JSONData = R"({"version": "SQL"})";
  // The peer still answers with "no database", but that error stays inside the response, so the
  // request itself succeeds. An unknown version is queried as InfluxQL and refused only by the
  // health check.
  EXPECT_OK(Ask({good}));
  EXPECT_EQ(Health(), "ERROR: unknown influx version ");
}

// One table of two rows without a group key, so it makes one series and fits maxSeries 1. It ends
// with a line break, which lets a test append rows.
constexpr std::string_view Buckets =
    "#datatype,string,long,string\n#group,false,false,false\n#default,_result,,\n"
    ",result,table,name\n,,0,a\n,,0,b\n";

class Flux : public ScriptedInfluxDB {
 protected:
  Flux() {
    settings.JSONData = R"({"version": "Flux", "organization": "my org", "defaultBucket": "b", "maxSeries": 1})";
    settings.DecryptedSecureJSONData = {{"token", "t0ken"}};
    peer.Body = Buckets;
  }
};

TEST_F(Flux, SendsOneScriptAtATime) {
  const testkit::LogCapture log;
  settings.URL += "/base";
  // The JSON of B is an array where an object is needed, so B fails before anything is sent and
  // the peer's last request is the one for A.
  const backend::Responses responses =
      MUST(Ask({NewQuery("A", R"json({"query": "from(v.bucket)"})json"), NewQuery("B", "[]")}));
  EXPECT_EQ(peer.Asked.Method, "POST");
  // The API path is added to the configured "/base", and the blank in the organisation is encoded
  // as +.
  EXPECT_EQ(peer.Asked.RequestURI, "/base/api/v2/query?org=my+org");
  EXPECT_EQ(peer.Asked.Header.Get("Authorization"), "Token t0ken");
  EXPECT_EQ(peer.Asked.Header.Get("Content-Type"), "application/json");
  EXPECT_EQ(peer.Asked.Header.Get("Accept-Encoding"), "gzip");
  EXPECT_EQ(peer.AskedBody,
            R"({"dialect":{"annotations":["datatype","group","default"],"delimiter":",","header":true},)"
            R"json("query":"from(\"b\")","type":"flux"})json");
  EXPECT_EQ(responses.at("A").Frames->at(0)->Meta->ExecutedQueryString, "from(\"b\")");
  EXPECT_THAT(std::string(responses.at("B").Error->Text()), testing::StartsWith("error reading query: "));
  // No script came of B, so it has no frame to carry one.
  EXPECT_FALSE(responses.at("B").Frames);
  EXPECT_THAT(text::Join(log.Lines(), "\n"), testing::Not(HasSubstr("t0ken")));
}

TEST_F(Flux, AFailureStaysWithItsQuery) {
  const auto ask = [&](std::string_view script) {
    backend::DataQuery query = NewQuery("A", text::Format(R"({"query": "%s"})", script));
    // Sets the reading limit to 10, ten times this number.
    query.MaxDataPoints = 1;
    backend::DataResponse response = MUST(Ask({query})).at("A");
    // Holds for every outcome tried below: truncated, empty and refused answers all have a first
    // frame that names the script.
    EXPECT_EQ(response.Frames->at(0)->Meta->ExecutedQueryString, script);
    return response;
  };
  // Together with the two rows of Buckets the answer has 22, twice the 11 at which reading stops.
  for (int i = 0; i < 20; ++i) {
    peer.Body += ",,0,c\n";
  }
  const std::string truncated =
      "A query returned too many datapoints and the results have been truncated at 11 points to prevent memory issues. "
      "At the current graph size, Ardentix lumeris can only draw 1.";
  const backend::DataResponse response = ask("x");
  EXPECT_EQ(response.Error->Text(), truncated +
                                        " Try using the aggregateWindow() function in your query to reduce the "
                                        "number of points returned.");
  // The eleventh point passes the limit of 10 and is kept.
  EXPECT_EQ(response.Frames->at(0)->Rows(), 11);
  // A script that already contains the call gets the same message without the advice.
  EXPECT_EQ(ask("aggregateWindow(").Error->Text(), truncated);

  // An empty body is a valid answer without tables.
  peer.Body = "";
  EXPECT_FALSE(ask("x").Error);

  peer.Status = 400;
  peer.Body = R"({"code": "invalid", "message": "undefined identifier x"})";
  EXPECT_EQ(ask("x").Error->Text(), "invalid: undefined identifier x");
  peer.Body = "not JSON";
  // Without JSON to quote from, the status has to do.
  EXPECT_EQ(ask("x").Error->Text(), "unexpected status code 400 Bad Request");
}

TEST_F(Flux, HealthIsTheNumberOfBuckets) {
  EXPECT_EQ(Health(), "OK: datasource is working. 2 buckets found");
  EXPECT_THAT(peer.AskedBody, HasSubstr(R"json("query":"buckets()")json"));
  peer.Body = "";
  // The empty answer still has a frame, but one without fields, so there is nothing to count.
  EXPECT_EQ(Health(), "ERROR: error getting flux query buckets ");
  peer.Status = 500;
  // A refused script is an error inside the response, hence the ending "reading buckets". The
  // missing organisation below fails the request itself and gets the other ending.
  EXPECT_EQ(Health(), "ERROR: unexpected status code 500 Internal Server Error error reading buckets");
  settings.JSONData = R"({"version": "Flux"})";
  EXPECT_EQ(Health(), "ERROR: missing organization in datasource configuration error performing flux query");
}

TEST_F(RealInfluxDB, AnswersThroughTheWholeServer) {
  // Plays the Flux data source, while the real server stands behind the InfluxQL one.
  http::testkit::Peer peer{R"({"results": []})"};
  peer.Body = Buckets;
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "ql", "uid": "ql", "type": "influxdb",
                             "access": "proxy", "url": "%s", "database": "metrics"})",
                                                          influxd->URL())),
              testkit::Answered(200));
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "flux", "uid": "flux", "type": "influxdb",
                             "access": "proxy", "url": "http://%s", "secureJsonData": {"token": "t"},
                             "jsonData": {"version": "Flux", "organization": "o"}})",
                                                          peer.Address())),
              testkit::Answered(200));

  // One source alone, and the other under an expression.
  EXPECT_THAT(admin.Post("/api/ds/query", R"json({"from": "1000000", "to": "2000000", "queries": [
                  {"refId": "A", "datasource": {"uid": "flux"}, "query": "buckets()"}]})json"),
              testkit::Answered(200, R"({"results": {"A": {"frames": [{"data": {"values": [["a", "b"]]}}]}}})"));
  // The token was stored among the secure settings and arrives in the header, so it was decrypted
  // on the way.
  EXPECT_EQ(peer.Asked.Header.Get("Authorization"), "Token t");
  // The expression adds up the points of host a in the range, 1 + 3 = 4, which shows that InfluxQL
  // frames can feed expressions.
  EXPECT_THAT(admin.Post("/api/ds/query", R"({"from": "1000000", "to": "2000000", "queries": [
                  {"refId": "A", "datasource": {"uid": "ql"}, "rawQuery": true,
                   "query": "SELECT used FROM cpu WHERE host = 'a' AND $timeFilter"},
                  {"refId": "B", "datasource": {"uid": "__expr__"}, "type": "reduce", "reducer": "sum",
                   "expression": "A"}]})"),
              testkit::Answered(200, R"({"results": {"B": {"frames": [{"data": {"values": [[4]]}}]}}})"));
  // Counts cpu and mem, the measurements the suite has written.
  EXPECT_THAT(admin.Get("/api/datasources/uid/ql/health"),
              testkit::Answered(200, R"({"status": "OK", "message": "datasource is working. 2 measurements found"})"));
}

}  // namespace
}  // namespace lumeris::influxdb
