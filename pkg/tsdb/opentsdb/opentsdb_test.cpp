/*
 * Checks what the OpenTSDB service sends and how it reads answers, with a local peer in the place
 * of the database. Most tests set the peer's status or body, ask through the fixture, and look at
 * the recorded request or the returned frames. One test handles raw connections itself to close
 * one at a chosen moment, and another goes through the HTTP API of the whole server.
 */
#include "pkg/tsdb/opentsdb/opentsdb.h"

#include "base/http/testkit/peer.h"
#include "base/http/testkit/raw_server.h"
#include "base/json/json.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::opentsdb {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

class OpenTSDB : public testing::Test {
 protected:
  // The start lies 5.9 ms after a full second, which shows that the range is cut to whole
  // milliseconds and not rounded: it is sent as 3600005.
  static backend::DataQuery Query(std::string refID, std::string json) {
    return {.RefID = std::move(refID),
            .TimeRange = {.From = Time::FromUnix(3600, 5'900'000), .To = Time::FromUnix(7200)},
            .JSON = std::move(json)};
  }

  // Moves the update time on first, because the service keeps the client and URL of a data source
  // until its settings change. A test that sets another URL relies on this.
  Result<backend::Responses> Ask(std::vector<backend::DataQuery> queries) {
    settings.Updated += 1s;
    backend::PluginContext caller;
    caller.DataSourceInstanceSettings = settings;
    return TRY(service.QueryData({}, {.PluginContext = caller, .Headers = {}, .Queries = std::move(queries)}))
        .Responses;
  }

  // An empty list is a valid answer without series, enough for tests that only look at the
  // request.
  http::testkit::Peer peer{"[]"};
  // Takes its URL from the peer, which must therefore be declared first.
  backend::DataSourceInstanceSettings settings{.URL = peer.URL(), .JSONData = "{}", .Updated = Time::FromUnix(0)};
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  Service service{*clients};
};

// Three queries make one body. The second isn't JSON and leaves a null in its place. The third has
// a number as its metric, which counts as an empty text, and gets the default interval of 1m. The
// slash at the end of the stored URL isn't doubled.
TEST_F(OpenTSDB, QueriesTravelAsOne) {
  settings.URL += "/tsdb/";
  MUST(Ask({Query("B", R"({"metric": "cpu", "aggregator": "sum", "disableDownsampling": true})"), Query("A", "{"),
            Query("C", R"({"metric": 1, "aggregator": "avg", "downsampleAggregator": "avg"})")}));
  EXPECT_EQ(peer.Asked.Method, "POST");
  EXPECT_EQ(peer.Asked.RequestURI, "/tsdb/api/query");
  EXPECT_EQ(peer.Asked.Header.Get("Content-Type"), "application/json");
  EXPECT_EQ(peer.AskedBody, R"({"start":3600005,"end":7200000,"queries":[{"aggregator":"sum","metric":"cpu"},null,)"
                            R"({"aggregator":"avg","downsample":"1m-avg-","metric":""}]})");
}

TEST_F(OpenTSDB, AMetricSaysWhatTheQuerySays) {
  // Each case pairs members of the model with what they add to the metric. "yes" is no boolean, so
  // downsampling stays on. A counterMax of null is still present: it is sent as 0 and keeps
  // dropResets out, while a counterResetValue of 0 lets dropResets in. Without a rate, isCounter
  // adds nothing, and neither do empty tags or filters.
  const std::pair<std::string, std::string> cases[] = {
      {R"("downsampleInterval": "5m", "downsampleAggregator": "avg", "downsampleFillPolicy": "nan")",
       R"("downsample": "5m-avg-nan")"},
      {R"("downsampleInterval": "5m", "downsampleAggregator": "avg", "downsampleFillPolicy": "none")",
       R"("downsample": "5m-avg")"},
      {R"("disableDownsampling": "yes", "downsampleAggregator": "sum")", R"("downsample": "1m-sum-")"},
      {R"("disableDownsampling": true, "shouldComputeRate": true, "isCounter": true)",
       R"("rate": true, "rateOptions": {"counter": true, "dropResets": true})"},
      {R"("disableDownsampling": true, "shouldComputeRate": true, "isCounter": true, "counterMax": 100)",
       R"("rate": true, "rateOptions": {"counter": true, "counterMax": 100})"},
      {R"("disableDownsampling": true, "shouldComputeRate": true, "counterResetValue": 0)",
       R"("rate": true, "rateOptions": {"counter": false, "resetValue": 0, "dropResets": true})"},
      {R"("disableDownsampling": true, "shouldComputeRate": true, "counterMax": null, "counterResetValue": 2.5)",
       R"("rate": true, "rateOptions": {"counter": false, "counterMax": 0, "resetValue": 2.5})"},
      {R"("disableDownsampling": true, "isCounter": true, "tags": {}, "filters": []})", ""},
      {R"("disableDownsampling": true, "tags": {"host": "a", "n": 1.50}, "filters": [{"tagk": "dc"}])",
       R"("tags": {"host": "a", "n": 1.50}, "filters": [{"tagk": "dc"}])"},
  };
  for (const auto& [model, members] : cases) {
    MUST(Ask({Query("A", R"({"metric": "m", "aggregator": "a", )" + model + "}")}));
    // Both sides are compared as parsed JSON, so spacing and the order of members don't matter.
    const std::string expected = R"({"metric": "m", "aggregator": "a")" + (members.empty() ? "" : ", " + members) + "}";
    EXPECT_EQ(MUST(json::Parse(peer.AskedBody))["queries"].At(0), MUST(json::Parse(expected))) << model;
  }
}

TEST_F(OpenTSDB, SeriesAreSortedByTimeAndHaveGaps) {
  // As text, "10000000000" comes before "999999999", so the keys must be sorted as numbers. The
  // null must become a NaN at its own time, and "-1" is the second before 1970.
  peer.Body = R"([{"metric": "cpu", "tags": {"host": "a"}, "aggregateTags": [],
                     "dps": {"10000000000": 4, "999999999": 1.5, "-1": 0, "1000000000": null}},
                    {"metric": "mem", "dps": {}}])";
  const backend::Responses responses = MUST(Ask({Query("B", "{}"), Query("A", "{}")}));
  // There is one response for two queries, under the ID of the first one sent, though "A" would
  // sort before "B".
  ASSERT_THAT(responses, ElementsAre(Pair("B", testing::_)));
  const data::Frames& frames = *responses.at("B").Frames;
  ASSERT_EQ(frames.size(), 2);
  EXPECT_EQ(frames[0]->Name, "cpu");
  EXPECT_EQ(data::testkit::CellsText(*frames[0]->Fields[0]),
            "1969-12-31T23:59:59Z 2001-09-09T01:46:39Z 2001-09-09T01:46:40Z 2286-11-20T17:46:40Z");
  EXPECT_EQ(data::testkit::CellsText(*frames[0]->Fields[1]), "0 1.5 NaN 4");
  EXPECT_EQ(frames[0]->Fields[1]->Type(), data::types::Float64);
  EXPECT_EQ(frames[0]->Fields[1]->LabelsOrEmpty().String(), "host=a");
  EXPECT_EQ(frames[1]->Name, "mem");
  // A series without points still gives a frame.
  EXPECT_EQ(frames[1]->Rows(), 0);
}

// The server answers one request, then reads a second on the same connection and closes it without
// an answer. A transport doesn't usually repeat a POST, so the second request succeeds only
// because CreateRequest marks it as repeatable.
TEST_F(OpenTSDB, AsksAgainWhenTheServerWasJustClosingTheConnection) {
  http::testkit::RawServer server;
  settings.URL = server.URL();
  backend::PluginContext caller;
  caller.DataSourceInstanceSettings = settings;
  // The service asks from a task of its own, because the test plays the server and has to accept
  // and answer in the meantime.
  tasks::Group group;
  group.Start([&](const Context& ctx) -> Result<> {
    const backend::QueryDataRequest request{.PluginContext = caller, .Headers = {}, .Queries = {Query("A", "{}")}};
    TRY(service.QueryData(ctx, request));
    return service.QueryData(ctx, request).Status();
  });
  const auto answer = [](http::testkit::RawClient& connection) {
    // These three characters end the body: the last metric, the list and the whole object. Reading
    // up to them takes in the headers too, where the key must not appear.
    EXPECT_THAT(connection.ReadThrough("}]}"), testing::Not(HasSubstr("Idempotency-Key")));
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n[]");
  };
  auto kept = server.Accept();
  answer(*kept);
  // Waits for the second request on the kept connection, so that it is closed only after the
  // request has arrived.
  kept->ReadThrough("}]}");
  kept.reset();
  // The repeated request comes on a new connection.
  answer(*server.Accept());
  EXPECT_OK(group.Wait());
}

TEST_F(OpenTSDB, AnyFailureFailsTheRequest) {
  EXPECT_FAILS(Ask({}), "query contains no queries");
  const testkit::LogCapture log;
  // A status of 400 fails even with a valid body. An answer must be a list, a value a number or
  // null, and a time a whole number.
  struct {
    int Status;
    std::string Answer;
    testing::Matcher<std::string> Error;
  } const cases[] = {
      {400, "[]", "request failed, status: 400 Bad Request"},
      {200, "{}", HasSubstr("cannot read object")},
      {200, R"([{"dps": {"1": "NaN"}}])", HasSubstr("dps")},
      {200, R"([{"dps": {"1.5": 1}}])", HasSubstr(R"("1.5": invalid syntax)")},
  };
  for (const auto& [status, answer, error] : cases) {
    peer.Status = status;
    peer.Body = answer;
    EXPECT_FAILS(Ask({Query("A", "{}")}), error) << answer;
  }
  // The capture spans all cases, but the first three fail before any timestamp is read.
  EXPECT_EQ(log.Find("Failed to unmarshal opentsdb timestamp").at(0).at("timestamp"), "1.5");
}

// The keys stand for seconds and are out of order on purpose. Sorted by number, the last value is
// 3, at 100 s; sorted as text, "3" would come last and the reduction would give 1.
TEST_F(OpenTSDB, AnswersThroughTheWholeServer) {
  peer.Body = R"([{"metric": "cpu", "tags": {"host": "a"}, "dps": {"20": 2, "100": 3, "3": 1}}])";
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "o", "uid": "o", "type": "opentsdb",
                             "access": "proxy", "url": "%s"})",
                                                          peer.URL())),
              testkit::Answered(200));
  EXPECT_THAT(admin.Post("/api/ds/query", R"({"from": "0", "to": "100000", "queries": [
                  {"refId": "X", "datasource": {"uid": "o"}, "metric": "cpu"},
                  {"refId": "B", "datasource": {"uid": "__expr__"}, "type": "reduce", "reducer": "last",
                   "expression": "X"}]})"),
              testkit::Answered(200, R"({"results": {"X": {"frames": [{"data": {"values": [[3000, 20000, 100000],
                                                                                           [1, 2, 3]]}}]},
                                                     "B": {"frames": [{"data": {"values": [[3]]}}]}}})"));
}

}  // namespace
}  // namespace lumeris::opentsdb
