/*
 * Runs the client against a local HTTP server and checks both directions: what goes over the wire,
 * and what the caller gets back. A test sets `status` and `answer` before the call; `Serve`
 * replies with them and stores the request line, content type and body, which the test reads once
 * the call has returned. The interval test sends nothing and looks at `GetMinInterval` alone.
 */
#include "pkg/tsdb/elasticsearch/client/client.h"

#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::es {
namespace {

using testing::HasSubstr;
using testing::Not;

class ClientTest : public testing::Test {
 protected:
  // Overwrites what the previous request left, so after several calls the fields describe the last
  // one.
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    requested = request.Method + " " + request.RequestURI;
    contentType = request.Header.Get("Content-Type");
    sent = MUST(io::ReadAll(*request.Body));
    writer.WriteHeader(status);
    writer.Write(answer).Ignore();
  }

  Client Open(const DatasourceInfo& ds) const {
    // Midnight of 1970-01-01 to midnight of 1970-01-02. The end counts as touched, so a daily
    // pattern gives two names.
    return MUST(OpenClient(*clients, ds, {Time::FromUnix(0), Time::FromUnix(86400)}));
  }

  // The client keeps a reference to `ds`, so it is opened and used within this one call. That lets
  // tests pass a temporary as `ds`.
  Result<MultiSearchResponse> Execute(const DatasourceInfo& ds) const {
    return Open(ds).ExecuteMultisearch({}, {{intervalv2::Interval(30s), R"({"size":0})"}});
  }

  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  int status = 200;
  std::string answer = R"({"responses":[]})";
  std::string requested;
  std::string contentType;
  std::string sent;
  // Stays the last member: members are built in this order and destroyed in reverse, so the fields
  // that `Serve` uses exist for as long as the server runs.
  const http::testkit::TestServer server{std::bind_front(&ClientTest::Serve, this)};
};

TEST_F(ClientTest, SendsEachSearchWithItsHeader) {
  // The brackets keep "<a>-" literal, and its angle brackets show how the header escapes them.
  const DatasourceInfo ds{
      .URL = server.URL(), .Database = "[<a>-]YYYY.MM.DD", .Interval = "daily", .MaxConcurrentShardRequests = 256};
  const std::vector<SearchRequest> searches = {
      {intervalv2::Interval(30s), R"({"a":"$__interval_msms $__interval $__interval_ms $__interval"})"},
      {intervalv2::Interval(1500us), R"({"b":"$__interval_ms $__interval"})"}};
  ASSERT_OK(Open(ds).ExecuteMultisearch({}, searches));
  const std::string header =
      R"({"ignore_unavailable":true,"index":"\u003ca\u003e-1970.01.01,\u003ca\u003e-1970.01.02",)"
      R"("search_type":"query_then_fetch"})"
      "\n";
  // "$__interval_msms" has to become "30000ms". Were the shorter "$__interval" replaced first,
  // "30s_msms" would come out. In the second search 1500 microseconds are cut to whole
  // milliseconds, giving "1" and "1ms".
  EXPECT_EQ(sent, header + R"({"a":"30000ms 30s 30000 30s"})" + "\n" + header + R"({"b":"1 1ms"})" + "\n");
  EXPECT_EQ(requested, "POST /_msearch?max_concurrent_shard_requests=256");
  EXPECT_EQ(contentType, "application/x-ndjson");
}

// With no limit set, 5 shard requests are asked for. Frozen indices need both `IncludeFrozen` and
// `XPack`, so the second case has no "ignore_throttled". In the third the path is cleaned,
// "/a//b/.." shrinking to "/a", while the escaped slash "%2F" survives and the address's own query
// and fragment are dropped.
TEST_F(ClientTest, PutsTheAddressTogether) {
  const struct {
    std::string_view URL;
    DatasourceInfo Settings;
    std::string_view Requested;
  } cases[] = {
      {"", {}, "/_msearch?max_concurrent_shard_requests=5"},
      {"/proxy/", {.IncludeFrozen = true}, "/proxy/_msearch?max_concurrent_shard_requests=5"},
      {"/a//b/../c%2Fd?pretty#top",
       {.MaxConcurrentShardRequests = 7, .IncludeFrozen = true, .XPack = true},
       "/a/c%2Fd/_msearch?max_concurrent_shard_requests=7&ignore_throttled=false"},
  };
  for (const auto& example : cases) {
    DatasourceInfo ds = example.Settings;
    ds.URL = server.URL() + std::string(example.URL);
    ASSERT_OK(Execute(ds));
    EXPECT_EQ(requested, "POST " + std::string(example.Requested));
  }
}

// The second search fails without failing the call: its error sits in its own response, next to
// the good first one.
TEST_F(ClientTest, DecodesTheAnswers) {
  answer = R"({"took":3,"status":1,"responses":[{"aggregations":{"2":{"buckets":[{"key":1.9}]}},"hits":{"hits":[{}]}},)"
           R"({"error":{"reason":"outer","root_cause":[{"reason":"inner"}]},"status":400}]})";
  const MultiSearchResponse response = MUST(Execute({.URL = server.URL()}));
  // The HTTP status wins over the "status" of 1 in the body.
  EXPECT_EQ(response.Status, 200);
  EXPECT_FALSE(response.DebugInfo);
  ASSERT_EQ(response.Responses.size(), 2U);
  // The key 1.9 is cut to 1, not rounded to 2.
  EXPECT_EQ(response.Responses[0].Aggregations["2"]["buckets"].At(0)["key"].AsInt64(), 1);
  EXPECT_EQ(response.Responses[0].Hits.Hits.size(), 1U);
  EXPECT_TRUE(response.Responses[0].Error.IsNull());
  EXPECT_EQ(ErrorReason(response.Responses[1].Error), "inner");
}

// An HTTP error yields its status, followed by a reason if the body has one. An error that is
// plain text gives none, and an empty root cause falls back to "outer". With status 200, a field
// of the wrong JSON type is reported with its path.
TEST_F(ClientTest, FailsOnAnythingButAnAnswer) {
  const struct {
    int Status;
    std::string_view Answer;
    std::string_view Error;
  } cases[] = {
      {401, "", "elasticsearch returned error status: 401 Unauthorized"},
      {500, R"({"error":"text","responses":[]})", "elasticsearch returned error status: 500 Internal Server Error"},
      {400, R"({"error":{"reason":"outer","root_cause":[{"reason":""}]}})",
       "elasticsearch returned error status: 400 Bad Request: outer"},
      {404, R"({"error":{"reason":"outer","root_cause":[{"reason":"no such index"}]}})",
       "elasticsearch returned error status: 404 Not Found: no such index"},
      {200, R"({"responses":[{"aggregations":[]}]})", "json: cannot read array into object at responses.aggregations"},
      {200, R"({"responses":[{"error":"text"}]})", "json: cannot read string into object at responses.error"},
  };
  for (const auto& example : cases) {
    status = example.Status;
    answer = example.Answer;
    EXPECT_FAILS(Execute({.URL = server.URL()}), std::string(example.Error));
  }
  status = 200;
  // Bodies that are empty, cut short, not JSON, or JSON of the wrong shape. The wording of these
  // errors is left open, so the test asks just for a failure.
  for (const std::string_view cut : {"", R"({"responses":[{"aggregations":{"2":)", "<html>", "[]"}) {
    answer = cut;
    EXPECT_FALSE(Execute({.URL = server.URL()}).Ok()) << cut;
  }
}

TEST_F(ClientTest, ShowsNoPasswordOfAFaultyAddress) {
  // The bracket of the IPv6 host is never closed, so the address cannot be parsed, and the error
  // must not quote it with the password in it.
  EXPECT_FAILS(Execute({.URL = "http://joe:hunter2@[::1"}), Not(HasSubstr("hunter2")));
}

TEST_F(ClientTest, RecordsTheExchangeOnDemand) {
  // The trailing zero of 1.50 would be lost if the record were rebuilt from a parsed double; the
  // comparison with `answer` below catches that.
  answer = R"({"responses":[{}],"took":1.50})";
  const DatasourceInfo ds{.URL = "http://joe:hunter2@" + server.Address(), .Database = "logs"};
  Client client = Open(ds);
  client.EnableDebug();
  // Has to exist before the call whose log lines it collects.
  const testkit::LogCapture log;
  const MultiSearchResponse response = MUST(client.ExecuteMultisearch({}, {{intervalv2::Interval(1s), "{}"}}));
  ASSERT_TRUE(response.DebugInfo);
  EXPECT_EQ(response.Responses.size(), 1U);
  const json::Value record = MUST(json::ToValue(*response.DebugInfo));
  EXPECT_EQ(record["request"]["method"].String(), "POST");
  EXPECT_EQ(record["request"]["url"].String(),
            "http://joe:xxxxx@" + server.Address() + "/_msearch?max_concurrent_shard_requests=5");
  EXPECT_EQ(record["request"]["data"].String(), sent);
  EXPECT_EQ(record["response"]["status"].AsInt64(), 200);
  EXPECT_EQ(MUST(json::Marshal(record["response"]["data"])), answer);

  // The second check keeps the first from passing on an empty log: the request line must be there,
  // with the password masked.
  EXPECT_THAT(log.Lines(), testing::Each(Not(HasSubstr("hunter2"))));
  EXPECT_THAT(log.Lines(), testing::Contains(HasSubstr(R"(msg="Executing request" url="http://joe:xxxxx@)")));
}

// A leading ">" is dropped, "0s" counts as not set, and a bare "2" means seconds. With neither
// interval given, five seconds remain.
TEST_F(ClientTest, TheIntervalOfTheDataSourceComesFirst) {
  const struct {
    std::string_view DataSource;
    std::string_view Query;
    Duration Interval;
  } cases[] = {{">10s", "1m", 10s}, {"", "1m", 60s}, {"0s", "2", 2s}, {"", "", 5s}, {"0s", "", 5s}};
  for (const auto& example : cases) {
    const DatasourceInfo ds{.TimeInterval = std::string(example.DataSource)};
    EXPECT_EQ(MUST(Open(ds).GetMinInterval(example.Query)), example.Interval) << example.DataSource;
  }
  EXPECT_FAILS(Open({}).GetMinInterval("soon"), HasSubstr("invalid duration"));
}

}  // namespace
}  // namespace lumeris::es
