/*
 * Tests the Prometheus data source at two levels. The tests on the first fixture call Service
 * directly, mostly against stub HTTP servers whose handlers count, record or echo what reaches
 * them, and in two cases against a PrometheusServer. The parameterized test goes through the HTTP
 * API of a console instead, so that stored data sources, databases and expressions take part as
 * well. Toggles decide whether a query takes the buffered or the streaming way, and several tests
 * run one query both ways to hold them to the same result. The expiry of remembered answers is
 * driven by a manual clock, so no test has to wait for it.
 */
#include "pkg/tsdb/prometheus/prometheus.h"

#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/prometheus/buffered/api_error.h"
#include "pkg/tsdb/prometheus/testkit/prometheus_server.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::prometheus {
namespace {

using lumeris::testkit::Answered;
using testing::HasSubstr;
using testkit::PrometheusServer;

// The fixture is itself the sender that CallResource answers to: Send stores what arrives, and
// Call hands it to the test. The inheritance is private, so the tests see answers through Call
// alone.
class PrometheusService : public testing::Test, private backend::CallResourceResponseSender {
 protected:
  // Two contexts for one URL describe the same data source until a test changes updated. The
  // certificate "none" is not PEM text. It makes the HTTP client fail as soon as the settings ask
  // for tlsAuthWithCACert, and it doubles as a marker that must not turn up in the logs.
  backend::PluginContext DataSource(const std::string& url, std::string json = "{}") const {
    return {.DataSourceInstanceSettings =
                backend::DataSourceInstanceSettings{.ID = 1,
                                                    .URL = url,
                                                    .JSONData = std::move(json),
                                                    .DecryptedSecureJSONData = {{"tlsCACert", "none"}},
                                                    .Updated = updated}};
  }

  // The reference points into sent, which the next Call clears, so whatever has to live longer
  // must be copied.
  const backend::CallResourceResponse& Call(const backend::CallResourceRequest& request) {
    sent.clear();
    MUST(service.CallResource(ctx, request, *this));
    // at() throws if the service reports success without having sent an answer.
    return sent.at(0);
  }

  const Context ctx;
  // Goes into the contexts as the time of the last change to the data source. A test that moves it
  // makes the service see changed settings.
  Time updated;
  lumeris::testkit::ManualClock clock;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  const setting::Cfg cfg;
  const lumeris::testkit::Toggles toggles;
  // Stays below clients, cfg, toggles and clock: members are initialized in the order of their
  // declaration and destroyed in reverse, and the service is built from these four.
  Service service{*clients, cfg, toggles, nullptr, clock};

 private:
  Result<> Send(const backend::CallResourceResponse& response) override {
    sent.push_back(response);
    return {};
  }

  std::vector<backend::CallResourceResponse> sent;
};

TEST_F(PrometheusService, PassesResourcesOn) {
  // The handler writes everything of interest about the request into its answer, so a single
  // string comparison shows what was sent upstream.
  http::testkit::TestServer server([](http::ResponseWriter& writer, http::Request& request) {
    writer.Header().Set("X-Own", "1");
    writer.WriteHeader(418);
    writer
        .Write(text::Format("%s %s cookie=%s upgrade=%s x=%s %s", request.Method, request.RequestURI,
                            request.Header.Get("Cookie"), request.Header.Get("Upgrade"), request.Header.Get("X-A"),
                            MUST(io::ReadAll(*request.Body))))
        .Ignore();
  });
  // The "/prom" of the data source's address has to stay in front of the resource path, and "a=1"
  // can come only from URL, since Path has no query string.
  const backend::CallResourceResponse& answer =
      Call({.PluginContext = DataSource(server.URL() + "/prom"),
            .Path = "api/v1/series",
            .Method = "POST",
            .URL = "api/v1/series?a=1",
            .Headers = {{"Cookie", {"session=s"}}, {"Upgrade", {"h2c"}}, {"X-A", {"1"}}},
            .Body = "match[]=up"});
  // An unusual status shows that the server's own one is passed on, not replaced by a general
  // success or failure.
  EXPECT_EQ(answer.Status, 418);
  // Cookie and Upgrade were set in the request but must arrive empty, while the unrelated X-A gets
  // through.
  EXPECT_EQ(answer.Body, "POST /prom/api/v1/series?a=1 cookie= upgrade= x=1 match[]=up");
  EXPECT_THAT(answer.Headers.at("X-Own"), testing::ElementsAre("1"));
}

// The handler only counts, so the test can tell a request refused by the service from one that the
// server has seen.
TEST_F(PrometheusService, ResourcesChangeNothing) {
  int asked = 0;
  http::testkit::TestServer server([&](http::ResponseWriter&, http::Request&) { ++asked; });
  // The third path begins like the permitted api/v1/query but climbs out of it with "..", so
  // comparing prefixes would not be enough. PUT is refused even on a path that may be queried, and
  // "delete" shows that small letters make no difference.
  const std::pair<std::string, std::string> cases[] = {
      {"DELETE", "rules/own"}, {"POST", "config/v1/rules"}, {"POST", "api/v1/query/../admin/tsdb/delete_series"},
      {"PUT", "api/v1/query"}, {"delete", "rules/own"},
  };
  for (const auto& [method, path] : cases) {
    const backend::CallResourceResponse& refusal =
        Call({.PluginContext = DataSource(server.URL()), .Path = path, .Method = method});
    EXPECT_EQ(refusal.Status, 403);
    // The method is repeated as the caller spelled it, with an "s" behind it: "DELETE" gives
    // "DELETEs" and "delete" gives "deletes".
    EXPECT_EQ(refusal.Body,
              R"({"message":"non allow-listed )" + method + R"(s not allowed on proxied Prometheus datasource"})");
  }
  // The refusal has to come before anything is sent.
  EXPECT_EQ(asked, 0);
  // These endpoints only read, so POST is allowed. The first path also shows that a leading slash
  // does not matter.
  for (const char* path : {"/api/v1/query_exemplars", "api/v1/format_query", "api/v1/parse_query"}) {
    EXPECT_EQ(Call({.PluginContext = DataSource(server.URL()), .Path = path, .Method = "POST"}).Status, 200);
  }
  // Exactly three requests came through, which also proves that the counter works and that the
  // zero above means something.
  EXPECT_EQ(asked, 3);
}

// The server numbers its answers. A repeated number means a remembered answer, a higher one a new
// request.
TEST_F(PrometheusService, RemembersTheDetectedVersionForAMinute) {
  int asked = 0;
  http::testkit::TestServer server([&](http::ResponseWriter& writer, http::Request& request) {
    writer.WriteHeader(404);
    writer.Write(text::Format("%s %s %d", request.Method, request.URL.Path, ++asked)).Ignore();
  });
  // A POST with a body and a name in mixed case must become a plain GET of the build information.
  // The caller gets 200 and no headers although the server says 404, so even such an answer is
  // remembered.
  const auto detect = [&] {
    const backend::CallResourceResponse& answer =
        Call({.PluginContext = DataSource(server.URL()), .Path = "Version-Detect", .Method = "POST", .Body = "x"});
    EXPECT_EQ(answer.Status, 200);
    EXPECT_TRUE(answer.Headers.empty());
    return answer.Body;
  };
  EXPECT_EQ(detect(), "GET /api/v1/status/buildinfo 1");
  // After 59 seconds the first answer still holds. The two seconds added below make 61, and the
  // server is asked again.
  clock.Advance(59s);
  EXPECT_EQ(detect(), "GET /api/v1/status/buildinfo 1");
  clock.Advance(2s);
  EXPECT_EQ(detect(), "GET /api/v1/status/buildinfo 2");
  // The clock stands still here, so the changed time of update alone must make the service drop
  // the second answer.
  updated = Time::FromUnix(1);
  EXPECT_EQ(detect(), "GET /api/v1/status/buildinfo 3");
}

// Each stage of the setup puts its own words before the error, so the expected texts also fix the
// order in which the stages run.
TEST_F(PrometheusService, SaysWhyADataSourceCannotBeUsed) {
  const auto failure = [&](std::string json, std::vector<backend::DataQuery> queries) {
    return service.QueryData(ctx, {.PluginContext = DataSource("http://db", std::move(json)), .Queries = queries});
  };
  // The settings are as broken as in the next case, yet the missing queries are reported: they are
  // checked before the settings are read.
  EXPECT_FAILS(failure("[", {}), "query contains no queries");
  EXPECT_FAILS(failure("[", {{}}), testing::StartsWith("error creating transport options: "));
  EXPECT_FAILS(failure(R"({"tlsAuthWithCACert":true})", {{}}), testing::StartsWith("error creating http client: "));
  EXPECT_FAILS(failure(R"({"timeInterval":15})", {{}}), "the field 'timeInterval' should be a string");
  // "port" is no number, so the address can't be parsed. The error must not repeat the password
  // that the address contains.
  EXPECT_FAILS(service.QueryData(ctx, {.PluginContext = DataSource("http://me:secret@db:port"), .Queries = {{}}}),
               AllOf(testing::StartsWith("error creating prom client: "), Not(HasSubstr("secret"))));
}

TEST_F(PrometheusService, TogglesChooseTheWay) {
  std::string methods;  // The buffered way posts, the streaming one does not unless it is told to.
  // The method is noted before the answer is written, so the string is complete once QueryData has
  // returned.
  http::testkit::TestServer server([&](http::ResponseWriter& writer, http::Request& request) {
    methods += request.Method;
    writer.Write(R"({"status":"success","data":{"resultType":"matrix","result":[{"values":[[1,"1"]]}]}})").Ignore();
  });
  // With both streaming flags set, a single GET is expected: the streaming way then answers alone
  // and nothing is compared. The flag for wide series is enough by itself to leave the buffered
  // way, and it changes the type of the frame as well.
  const std::tuple<lumeris::testkit::Toggles, std::string_view, data::FrameType> cases[] = {
      {{}, "POST", data::FrameTypeTimeSeriesMany},
      {{featuremgmt::FlagPrometheusStreamingJSONParser, featuremgmt::FlagPrometheusStreamingJSONParserTest},
       "GET",
       data::FrameTypeTimeSeriesMany},
      {{featuremgmt::FlagPrometheusWideSeries}, "GET", data::FrameTypeTimeSeriesWide},
  };
  for (const auto& [enabled, method, type] : cases) {
    methods.clear();
    // The fixture's service was built with its own toggles, so each case needs another one.
    Service chosen(*clients, cfg, enabled, nullptr, clock);
    const backend::QueryDataResponse response = MUST(
        chosen.QueryData(ctx, {.PluginContext = DataSource(server.URL()), .Queries = {{.RefID = "A", .JSON = "{}"}}}));
    // The methods are strung together, so a second request would give "POSTGET" or the like and
    // fail here.
    EXPECT_EQ(methods, method);
    EXPECT_EQ(response.Responses.at("A").Frames->front()->Meta->Type, type);
  }
}

TEST_F(PrometheusService, ComparesBothWaysInTheBackground) {
  // NaN does not equal itself, so a plain comparison of the numbers would report a difference
  // where there is none. The escape character in the label tests that text from the data can't
  // change the colours of a terminal when the difference is printed.
  const PrometheusServer server({.Samples = "# TYPE load gauge\nload{job=\"a\x1b\"} NaN 1600000015\n"});
  // Answers the two ways differently: the buffered one, which posts, gets an empty but valid
  // matrix, the streaming one a 502 whose body is not JSON.
  http::testkit::TestServer odd([&](http::ResponseWriter& writer, http::Request& request) {
    writer.WriteHeader(request.Method == "POST" ? 200 : 502);
    writer.Write(request.Method == "POST" ? R"({"status":"success","data":{"resultType":"matrix","result":[]}})" : "no")
        .Ignore();
  });
  const lumeris::testkit::Toggles both{featuremgmt::FlagPrometheusStreamingJSONParserTest};
  // The messages, and what is printed.
  const auto compare = [&](const std::string& url, std::string model) {
    const lumeris::testkit::LogCapture capture;
    testing::internal::CaptureStdout();
    {
      // The service lives only in this block. Log and output are read after it, so the test relies
      // on the comparison being finished once the service is destroyed.
      Service comparing(*clients, cfg, both, nullptr, clock);
      const backend::QueryDataResponse response = MUST(comparing.QueryData(
          ctx, {.PluginContext = DataSource(url),
                .Headers = {{"Cookie", "session=s"}},
                .Queries = {{.RefID = "A",
                             .TimeRange = {Time::FromUnix(1'600'000'000), Time::FromUnix(1'600'000'030)},
                             .JSON = std::move(model)}}}));
      // The server too changes the frames while the comparison runs.
      for (const data::FramePtr& frame : *response.Responses.at("A").Frames) {
        // The comparison must not depend on frames that now belong to the caller. If it did, the
        // new name could appear as a difference in the first case below.
        frame->Name = "changed";
      }
    }
    std::string said;
    for (const std::string& line : capture.Lines()) {
      // Neither the session cookie nor the text of the certificate may be logged, in whatever
      // line.
      EXPECT_THAT(line, Not(AnyOf(HasSubstr("session=s"), HasSubstr("none"))));
      // Keeps just the messages of the comparison, without what the logger writes before them.
      // Other lines are dropped.
      if (const auto message = text::Cut(line, "PrometheusStreamingJSONParserTest "); message.Found) {
        said += std::string(message.After) + "\n";
      }
    }
    return said + testing::internal::GetCapturedStdout();
  };
  // The name of the cookie header may be logged, but its value must be masked.
  EXPECT_THAT(compare(server.URL(), R"({"expr":"load"})"),
              AllOf(HasSubstr("Cookie:xxxxx"), testing::EndsWith("\nresponses are the same\"\n")));
  // The streaming way says the step of a single point too.
  EXPECT_THAT(compare(server.URL(), R"({"expr":"load","instant":true})"),
              AllOf(HasSubstr("\nbuffer and streaming data are different\"\n {\n   \"results\": {\n"),
                    HasSubstr("\n\x1b[30;42m+                  \"interval\": 15000\x1b[0m\n"),
                    HasSubstr("\"job\": \"a\\x1b\"\n"), testing::EndsWith("\n }\n\n")));
  // Lines with "-" on red are found only in the buffered answer, those with "+" on green above
  // only in the streaming one. The failed streaming query leaves no result "A" at all, whereas the
  // buffered one has "A" with an empty list of frames.
  EXPECT_THAT(compare(odd.URL(), R"({"expr":"load"})"),
              testing::EndsWith("\nerror in streaming client\" err=\"received empty response from prometheus\"\n"
                                "buffer and streaming data are different\"\n"
                                " {\n"
                                "   \"results\": {\n"
                                "\x1b[30;41m-    \"A\": {\x1b[0m\n"
                                "\x1b[30;41m-      \"frames\": [\x1b[0m\n"
                                "\x1b[30;41m-      ]\x1b[0m\n"
                                "\x1b[30;41m-    }\x1b[0m\n"
                                "   }\n"
                                " }\n\n"));
}

// An APIError must be recognized through a wrapping error. Converting it drops the wrapper's
// "failed: " and the type, and leaves message and detail: "no: why". Any other error comes back
// unchanged.
TEST(PrometheusErrors, AreConvertedForPeople) {
  const Error answer = errors::Of(buffered::APIError{.Type = "bad_data", .Message = "no", .Detail = "why"});
  EXPECT_EQ(answer.Text(), "bad_data: no");
  EXPECT_TRUE(IsAPIError(errors::Format("failed: %w", answer)));
  EXPECT_EQ(ConvertAPIError(errors::Format("failed: %w", answer)).Text(), "no: why");
  const Error other = errors::New("other");
  EXPECT_FALSE(IsAPIError(other));
  EXPECT_EQ(ConvertAPIError(other), other);
}

TEST_F(PrometheusService, GetsExemplarsFromARealServer) {
  tasks::Queue<bool> read(1000);
  // Stands for a monitored program and reports each scrape through the queue. The exemplar is the
  // part behind the second "#": its label, its value 0.5 and its own time. OpenMetrics requires
  // the closing "# EOF".
  http::testkit::TestServer target([&](http::ResponseWriter& writer, http::Request&) {
    writer.Header().Set("Content-Type", "application/openmetrics-text; version=1.0.0; charset=utf-8");
    writer.Write("# TYPE hits counter\nhits_total 1 # {trace=\"x\"} 0.5 1600000000.25\n# EOF\n").Ignore();
    read.Offer(true);
  });
  // Declared after target and read, so it is destroyed first and has stopped scraping by the time
  // they go.
  const PrometheusServer server({.Target = target.Address()});
  // By the second time it has stored what it read the first time.
  MUST(read.Receive(ctx));
  MUST(read.Receive(ctx));
  const lumeris::testkit::Toggles streaming{featuremgmt::FlagPrometheusStreamingJSONParser};
  Service streamingService(*clients, cfg, streaming, nullptr, clock);
  for (Service* way : {&service, &streamingService}) {
    const backend::QueryDataResponse response = MUST(
        way->QueryData(ctx, {.PluginContext = DataSource(server.URL()),
                             .Queries = {{.RefID = "A",
                                          .TimeRange = {Time::FromUnix(1'599'999'000), Time::FromUnix(1'600'001'000)},
                                          .JSON = R"({"expr":"hits_total","exemplar":true})"}}}));
    // The frame of exemplars comes last, behind those of the series. 1600000000.25 is 12:26:40.25
    // on 13 September 2020, so the fraction of the second has to survive both ways.
    EXPECT_THAT(data::testkit::FrameText(*response.Responses.at("A").Frames->back()),
                AllOf(testing::StartsWith("\"exemplar\""), HasSubstr("2020-09-13T12:26:40.25Z"), HasSubstr(": 0.5\n"),
                      HasSubstr(R"("trace" []string null null: x)")));
  }
}

// A reader who closes the panel cancels the query. That is no failure of the exemplar query and
// must not be logged as one.
TEST_F(PrometheusService, WhoLeavesHasNoFailedExemplarQuery) {
  const lumeris::testkit::LogCapture log;
  const lumeris::testkit::Toggles streaming{featuremgmt::FlagPrometheusStreamingJSONParser};
  Service streamingService(*clients, cfg, streaming, nullptr, clock);
  for (Service* way : {&service, &streamingService}) {
    const CancelScope reader = ctx.WithCancel();
    // Cancels only once the exemplar query has arrived, so the query for the series is already
    // answered. Waiting for the end of the request makes sure that the client has given up.
    // Otherwise the answer below might still reach it, and nothing would have been cancelled.
    http::testkit::TestServer server([&](http::ResponseWriter& writer, http::Request& request) {
      if (request.URL.Path.ends_with("query_exemplars")) {
        reader.Cancel();
        std::ignore = tasks::WaitForEnd(request.Context);
      }
      writer.Write(R"({"status":"success","data":{"resultType":"matrix","result":[]}})").Ignore();
    });
    EXPECT_OK(way->QueryData(reader, {.PluginContext = DataSource(server.URL()),
                                      .Queries = {{.RefID = "A", .JSON = R"({"expr":"up","exemplar":true})"}}})
                  .Status());
    // Only the handler cancels, so this proves that the exemplar query was really sent.
    EXPECT_TRUE(reader.IsDone());
  }
  EXPECT_THAT(log.Find("Exemplar query failed"), testing::IsEmpty());
}

// One setup to run the whole server with. An empty Toggle leaves the list of enabled features
// empty.
struct Installation {
  std::string_view Database;
  std::string_view Toggle;
  std::string_view Details = ": details: ";  ///< Behind what the server says against a query.
};

class PrometheusOnTheServer : public testing::TestWithParam<Installation> {
 protected:
  // Creates two data sources that differ in their HTTP method and use it as name and uid too, so a
  // test can address them as "POST" and "GET". The interval of 15s matches the distance between
  // the samples.
  PrometheusOnTheServer() {
    for (const std::string_view method : {"POST", "GET"}) {
      EXPECT_THAT(admin.Post("/api/datasources",
                             text::Format(R"({"name":"%s","uid":"%s","type":"prometheus","access":"proxy","url":"%s",)"
                                          R"("jsonData":{"httpMethod":"%s","timeInterval":"15s"}})",
                                          method, method, server.URL(), method)),
                  Answered(200));
    }
  }

  // The range begins and ends on a sample. 1600000005 is a multiple of 15, so a step of 15 seconds
  // hits the samples at 5, 20 and 35 exactly.
  lumeris::testkit::Answer Ask(std::string_view queries) {
    return admin.Post("/api/ds/query",
                      text::Format(R"({"from":"1600000005000","to":"1600000035000","queries":[%s]})", queries));
  }

  // Must come before the console and the caller, as the constructor needs all three. The second
  // series starts one step later and holds a NaN and a very large number, the values most easily
  // lost on their way through JSON.
  const PrometheusServer server{{.Samples = R"(# TYPE hits counter
hits_total{job="api",instance="a:1"} 1 1600000005
hits_total{job="api",instance="a:1"} 2.5 1600000020
hits_total{job="api",instance="a:1"} 4 1600000035
hits_total{job="api",instance="b:1"} NaN 1600000020
hits_total{job="api",instance="b:1"} 1e300 1600000035
)"}};
  lumeris::testkit::Console console{
      {.Driver = GetParam().Database, .Settings = text::Concat("[feature_toggles]\nenable = ", GetParam().Toggle)}};
  lumeris::testkit::Caller admin = console.As(console.Admin());
};

// Both streaming flags run on sqlite3, the buffered way on the two other databases. Only the pure
// streaming way has nothing behind the message of an error. The comparing one is expected to
// answer with the same text as the buffered way.
INSTANTIATE_TEST_SUITE_P(, PrometheusOnTheServer,
                         testing::Values(Installation{"sqlite3", featuremgmt::FlagPrometheusStreamingJSONParser, ""},
                                         Installation{"sqlite3", featuremgmt::FlagPrometheusStreamingJSONParserTest},
                                         Installation{"postgres", ""}, Installation{"mysql", ""}),
                         [](const auto& instance) {
                           // An empty toggle gives a name such as "postgres_".
                           return text::Concat(instance.param.Database, "_", instance.param.Toggle);
                         });

/// "%s" is a data source.
constexpr std::string_view Queries = R"_(
  {"refId": "A", "datasource": {"uid": "%s"}, "expr": "hits_total", "range": true, "maxDataPoints": 9},
  {"refId": "B", "datasource": {"uid": "%s"}, "expr": "sum by (job) (hits_total{instance=\"a:1\"})", "instant": true},
  {"refId": "C", "datasource": {"uid": "%s"}, "expr": "scalar(hits_total{instance=\"a:1\"})", "instant": true},
  {"refId": "D", "datasource": {"uid": "%s"}, "expr": "sum("})_";

// Gives the parts that matter to the test. JSON has no NaN, so the value is null and "entities"
// names its row, 0. The instant queries B and C are evaluated at the end of the range, where the
// first series is 4. The "%s" in D takes the installation's Details.
constexpr std::string_view Answers = R"_({"results": {
  "A": {"frames": [
    {"schema": {"name": "hits_total{instance=\"a:1\", job=\"api\"}", "refId": "A",
                "meta": {"executedQueryString": "Expr: hits_total\nStep: 15s"},
                "fields": [{"name": "Time", "config": {"interval": 15000}},
                           {"labels": {"__name__": "hits_total", "instance": "a:1", "job": "api"}}]},
     "data": {"values": [[1600000005000, 1600000020000, 1600000035000], [1, 2.5, 4]]}},
    {"schema": {"name": "hits_total{instance=\"b:1\", job=\"api\"}"},
     "data": {"values": [[1600000020000, 1600000035000], [null, 1e300]], "entities": [null, {"NaN": [0]}]}}]},
  "B": {"frames": [{"schema": {"name": "{job=\"api\"}", "meta": {"custom": {"resultType": "vector"}}},
                    "data": {"values": [[1600000035000], [4]]}}]},
  "C": {"frames": [{"data": {"values": [[1600000035000], [4]]}}]},
  "D": {"error": "bad_data: 1:5: parse error: unclosed left parenthesis%s"}}})_";

// A and B are hidden: they feed the expressions but are missing from the results. The four
// expressions cover arithmetic between a series and a single number, reducing, resampling and a
// classic condition.
constexpr std::string_view UnderExpressions = R"_(
  {"refId": "A", "datasource": {"uid": "%s"}, "expr": "hits_total{instance=\"a:1\"}", "range": true, "hide": true},
  {"refId": "B", "datasource": {"uid": "%s"}, "expr": "max(hits_total)", "instant": true, "hide": true},
  {"refId": "C", "datasource": "__expr__", "type": "math", "expression": "$A * 2 + ($B / 1e299)"},
  {"refId": "D", "datasource": "__expr__", "type": "reduce", "expression": "A", "reducer": "sum"},
  {"refId": "E", "datasource": "__expr__", "type": "resample", "expression": "A", "window": "30s",
   "downsampler": "sum", "upsampler": "fillna"},
  {"refId": "F", "datasource": "__expr__", "type": "classic_conditions", "conditions": [
    {"evaluator": {"type": "gt", "params": [3]}, "query": {"params": ["A"]}, "reducer": {"type": "last"}},
    {"evaluator": {"type": "gt", "params": [1e299]}, "operator": {"type": "and"}, "query": {"params": ["B"]},
     "reducer": {"type": "last"}}]})_";

// B is 1e300, so $B / 1e299 is 10, and C becomes 1 * 2 + 10 = 12, then 15 and 18. D is 1 + 2.5 + 4
// = 7.5. E has 1 in its first window and 2.5 + 4 = 6.5 in the second. F is 1 as both conditions
// hold: 4 > 3 and 1e300 > 1e299.
constexpr std::string_view Computed = R"_({"results": {
  "C": {"frames": [{"schema": {"fields": [{}, {"labels": {"instance": "a:1", "job": "api"}}]},
                    "data": {"values": [[1600000005000, 1600000020000, 1600000035000], [12, 15, 18]]}}]},
  "D": {"frames": [{"data": {"values": [[7.5]]}}]},
  "E": {"frames": [{"data": {"values": [[1600000005000, 1600000035000], [1, 6.5]]}}]},
  "F": {"frames": [{"data": {"values": [[1]]}}]}}})_";

TEST_P(PrometheusOnTheServer, SamplesArriveAsTheyAreStored) {
  for (const std::string_view method : {"POST", "GET"}) {
    lumeris::testkit::Answer answer = Ask(text::ReplaceAll(Queries, "%s", method));
    // Newer servers also name the parameter.
    answer.Body = text::ReplaceAll(answer.Body, R"(invalid parameter \"query\": )", "");
    // The broken query D turns the status into 400, but A, B and C must still bring their frames.
    EXPECT_THAT(answer, Answered(400, text::ReplaceAll(Answers, "%s", GetParam().Details)));
    EXPECT_THAT(Ask(text::ReplaceAll(UnderExpressions, "%s", method)), Answered(200, Computed));

    const std::string resources = text::Format("/api/datasources/uid/%s/resources/", method);
    // The last requests repeat, through the whole server, what the tests above check on the
    // service: resources are passed on, the version is found and changes are refused.
    EXPECT_THAT(admin.Get(resources + "api/v1/label/instance/values?start=1600000000&end=1600000035"),
                Answered(200, R"({"data": ["a:1", "b:1"]})"));
    EXPECT_THAT(admin.Get(resources + "version-detect"), Answered(200, R"({"status": "success"})"));
    EXPECT_THAT(admin.Post(resources + "api/v1/admin/tsdb/clean_tombstones", ""),
                Answered(403, R"({"message": "non allow-listed POSTs not allowed on proxied Prometheus datasource"})"));
  }
}

}  // namespace
}  // namespace lumeris::prometheus
