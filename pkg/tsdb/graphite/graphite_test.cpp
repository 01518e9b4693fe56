/*
 * Checks the Graphite back end from the bytes of a request up to the whole server. The common
 * fixture holds the settings, the time range and a Service, and its Ask carries queries through
 * that service and gives back the responses. Tests change the fixture's fields first and then ask.
 * A scripted peer shows what is sent and how odd answers are read, a raw connection shows what
 * happens when it closes, and a real Graphite process shows that the requests mean what they
 * should. The last test goes through the HTTP API instead of the fixture's service.
 */
#include "pkg/tsdb/graphite/graphite.h"

#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/testkit/console.h"
#include "pkg/tsdb/graphite/testkit/graphite_server.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::graphite {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::LogCapture;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

/// Plays a server: remembers what it is asked, and gives one answer after the other, the last one for good.
class Peer {
 public:
  std::string Address() const { return server.Address(); }

  int Status = 200;
  // Must not be empty, since Serve picks an element for every request.
  std::vector<std::string> Answers{"[]"};

  std::vector<http::Request> Asked;
  std::vector<std::string> Forms;

 private:
  // Runs once for each request. The body is read here because a copy of the request does not keep
  // its text; Asked and Forms therefore have matching indexes.
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    Asked.push_back(request);
    Forms.push_back(MUST(io::ReadAll(*request.Body)));
    writer.WriteHeader(Status);
    // Asked already counts the present request. With three answers the second request gets index
    // 1, and a fourth gets min(4, 3) - 1 = 2, the last one again.
    writer.Write(Answers[std::min(Asked.size(), Answers.size()) - 1]).Ignore();
  }

  // Declared last, so it starts after the fields that Serve uses and is gone before they are.
  const http::testkit::TestServer server{std::bind_front(&Peer::Serve, this)};
};

class Graphite : public testing::Test {
 protected:
  backend::DataQuery Query(std::string refID, std::string json) const {
    return {.RefID = std::move(refID), .TimeRange = range, .JSON = std::move(json)};
  }

  // Sends the queries as organisation 3 with the present settings. A failure of the service comes
  // back as it is, for EXPECT_FAILS to look at.
  Result<backend::Responses> Ask(std::vector<backend::DataQuery> queries) {
    // The service keeps a DatasourceInfo until the settings change. The later time marks them as
    // changed, so a URL set between two calls takes effect.
    settings.Updated += 1s;
    backend::PluginContext caller{.OrgID = 3};
    caller.DataSourceInstanceSettings = settings;
    return TRY(service.QueryData({}, {.PluginContext = caller, .Headers = {}, .Queries = std::move(queries)}))
        .Responses;
  }

  // The start is 1000.9 seconds, and requests are expected to say from=1000: the fraction is cut
  // off, not rounded.
  backend::TimeRange range{.From = Time::FromUnix(1000, 900'000'000), .To = Time::FromUnix(2000)};
  backend::DataSourceInstanceSettings settings{.ID = 7, .JSONData = "{}", .Updated = Time::FromUnix(0)};
  tracing::testkit::RecordingTracer tracer;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  // The service keeps a reference to the tracer, so the tracer has to be declared before it.
  Service service{*clients, tracer};
};

/// Played by the test, for what only shows on the wire.
class ScriptedGraphite : public Graphite {
 protected:
  // The peer is a member and already listens when this body runs, so its address is known.
  ScriptedGraphite() { settings.URL = "http://" + peer.Address(); }

  Peer peer;
};

TEST_F(ScriptedGraphite, EachQueryWithATargetIsARequestOfItsOwn) {
  // Three answers suffice for four queries, because B has an empty target and is not sent. The
  // peer answers in order of arrival, so "second" belongs to C.
  peer.Answers = {R"([{"target": "first", "datapoints": []}])", R"([{"target": "second", "datapoints": []}])", "null"};
  settings.URL += "//graphite/./";
  // A text in targetFull wins over target, as in A. In C it is a number, so target counts.
  const backend::Responses responses = MUST(Ask({
      Query("A", R"json({"target": "x", "targetFull": "alias(summarize(a.b, '5m'), '1M m', '15M')"})json"),
      Query("B", R"({"target": ""})"),
      Query("C", R"({"target": "c&d", "targetFull": 1})"),
      Query("D", R"({"target": "d"})"),
  }));

  // The keys are in alphabetical order. Among the quoted intervals '5m' becomes '5min' and '15M'
  // becomes '15mon', while '1M m' is no interval and keeps its text.
  EXPECT_THAT(peer.Forms,
              ElementsAre("format=json&from=1000&maxDataPoints=500&target=alias%28summarize%28a.b%2C+%275min%27%29%2C+"
                          "%271M+m%27%2C+%2715mon%27%29&until=2000",
                          "format=json&from=1000&maxDataPoints=500&target=c%26d&until=2000",
                          "format=json&from=1000&maxDataPoints=500&target=d&until=2000"));
  const std::vector<tracing::testkit::RecordedSpan> spans = tracer.Ended();
  ASSERT_EQ(spans.size(), 3);
  // Pairing by index works because the queries are sent one after the other: span i must have the
  // trace ID that request i carried.
  for (size_t i = 0; i < spans.size(); ++i) {
    EXPECT_EQ(peer.Asked[i].Method, "POST");
    EXPECT_EQ(peer.Asked[i].RequestURI, "/graphite/render");
    EXPECT_EQ(peer.Asked[i].Header.Get("Content-Type"), "application/x-www-form-urlencoded");
    EXPECT_EQ(peer.Asked[i].Header.Get(tracing::testkit::RecordingTracer::TraceHeader), spans[i].TraceID);
  }
  // The second span is that of query C, as B has none. The IDs 7 and 3 come from the fixture's
  // settings and from Ask.
  EXPECT_EQ(spans[1].Name, "graphite query");
  EXPECT_THAT(spans[1].Attributes, ElementsAre(Pair("datasource_id", tracing::AttributeValue(int64_t{7})),
                                               Pair("from", tracing::AttributeValue("1000")),
                                               Pair("graphite.response.code", tracing::AttributeValue(int64_t{200})),
                                               Pair("org_id", tracing::AttributeValue(int64_t{3})),
                                               Pair("target", tracing::AttributeValue("c&d")),
                                               Pair("until", tracing::AttributeValue("2000"))));

  ASSERT_THAT(responses, ElementsAre(Pair("A", testing::_), Pair("C", testing::_), Pair("D", testing::_)));
  EXPECT_EQ(responses.at("A").Frames->at(0)->Name, "first");
  EXPECT_EQ(responses.at("C").Frames->at(0)->Name, "second");
  // The answer "null" counts as a list without series, not as a failure.
  EXPECT_TRUE(responses.at("D").Frames->empty());
}

TEST_F(ScriptedGraphite, ASeriesBecomesAFrame) {
  // The time 120.9 loses its fraction and becomes 00:02:00. Of the tags, up, x and l are neither
  // text nor number and yield no label; 1e21 is written out without an exponent.
  peer.Answers = {R"([{"target": "a.b", "datapoints": [[1.5, 60], [null, 120.9], [-2, 180]],
                       "tags": {"host": "a", "dc": 3, "share": 0.25, "many": 1e21, "up": true, "x": null, "l": [1]}}])"};
  const data::FramePtr frame = MUST(Ask({Query("A", R"({"target": "a"})")})).at("A").Frames->at(0);
  ASSERT_EQ(frame->Fields.size(), 2);
  EXPECT_EQ(frame->Name, "a.b");
  EXPECT_EQ(frame->Fields[0]->Name, "time");
  EXPECT_EQ(data::testkit::CellsText(*frame->Fields[0]),
            "1970-01-01T00:01:00Z 1970-01-01T00:02:00Z 1970-01-01T00:03:00Z");
  EXPECT_EQ(frame->Fields[1]->Name, "value");
  EXPECT_EQ(data::testkit::CellsText(*frame->Fields[1]), "1.5 null -2");
  EXPECT_EQ(frame->Fields[1]->LabelsOrEmpty().String(), "dc=3, host=a, many=1000000000000000000000, share=0.25");
  EXPECT_EQ(frame->Fields[1]->Config->DisplayNameFromDS, "a.b");
}

TEST_F(Graphite, AsksAgainWhenTheServerWasJustClosingTheConnection) {
  http::testkit::RawServer server;
  settings.URL = server.URL();
  tasks::Group group;
  // Ask waits for answers that this thread has yet to give, so it needs a task of its own.
  group.Start([&](const Context&) {
    return Ask({Query("A", R"({"target": "a"})"), Query("B", R"({"target": "b"})")}).Status();
  });
  const auto answer = [](http::testkit::RawClient& connection) {
    // The form ends with "until=2000", so reading up to it takes in the whole request. The header
    // that would mark the request as repeatable must not reach Graphite.
    EXPECT_THAT(connection.ReadThrough("until=2000"), testing::Not(HasSubstr("Idempotency-Key")));
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n[]");
  };
  auto kept = server.Accept();
  answer(*kept);
  // The second query arrives on the kept connection, which then closes without an answer. The
  // client has to send it again on a new connection, where it is answered.
  kept->ReadThrough("until=2000");
  kept.reset();
  answer(*server.Accept());
  EXPECT_OK(group.Wait());
}

TEST_F(ScriptedGraphite, AnyFailureFailsTheRequest) {
  const backend::DataQuery good = Query("A", R"({"target": "a"})");
  EXPECT_FAILS(Ask({}), "query contains no queries");
  // A is fine, yet nothing is sent for it: all queries are read before the first request goes out,
  // as the check of Asked below confirms.
  EXPECT_FAILS(Ask({good, Query("B", "[")}), testing::Not(""));
  const LogCapture log;
  EXPECT_FAILS(Ask({Query("A", R"({"target": 1})"), Query("B", "{}")}), "no query target found for the alert rule");
  EXPECT_EQ(log.Find("No targets in query model").at(0).at("models without targets"),
            "Query: map[target:1] has no target\nQuery: map[] has no target");
  EXPECT_TRUE(peer.Asked.empty());

  // Status 500 fails although its body is valid. A value in quotes is not taken for a number, and
  // a time that is null or absent gives the same error.
  struct {
    int Status;
    std::string Answer;
    testing::Matcher<std::string> Error;
  } const cases[] = {
      {500, "[]", "request failed, status: 500 Internal Server Error"},
      {200, "<html>", HasSubstr("line 1")},
      {200, R"([{"datapoints": [["1", 60]]}])", HasSubstr("line 1")},
      {200, R"([{"datapoints": [[1, null]]}])", "failed to parse data point timestamp"},
      {200, R"([{"datapoints": [[1]]}])", "failed to parse data point timestamp"},
  };
  for (const auto& [status, answer, error] : cases) {
    peer.Status = status;
    // Asked grows from case to case, but with a single answer the peer's index stays 0.
    peer.Answers = {answer};
    EXPECT_FAILS(Ask({good}), error) << answer;
  }
  settings.URL = "http://[";
  EXPECT_FAILS(Ask({good}), StartsWith("parse "));
}

/// A real server with the series dc.a and dc.b, whose points lie in the past hours.
class RealGraphite : public Graphite {
 protected:
  static void SetUpTestSuite() {
    // At 14:25 this gives 13:00, so all points lie in the past. The full hour also puts them on
    // whole minutes, as the one-minute storage needs.
    start = tasks::Clock::System().Now().Truncate(1h) - 1h;
    // Needs start, which At reads. Minute 3 is left out of dc.a to make a gap. Infinity is not
    // standard JSON, but Python's parser accepts it.
    server = std::make_unique<testkit::GraphiteServer>(
        text::Format(R"({"dc.a": [[%d, 1], [%d, 2.5], [%d, 4]], "dc.b": [[%d, Infinity], [%d, -Infinity]]})", At(1),
                     At(2), At(4), At(1), At(2)));
  }
  static void TearDownTestSuite() { server.reset(); }

  RealGraphite() {
    settings.URL = server->URL();
    range = {.From = start, .To = start + 4min};
  }

  static int64_t At(int minute) { return start.Unix() + 60 * minute; }

  static inline Time start;
  static inline std::unique_ptr<testkit::GraphiteServer> server;
};

TEST_F(RealGraphite, SeriesArriveWithTheirGaps) {
  // The target "#C" of B is ignored in favour of targetFull.
  const backend::Responses responses =
      MUST(Ask({Query("A", R"({"target": "dc.*"})"),
                Query("B", R"json({"target": "#C", "targetFull": "summarize(dc.a, '2m', 'max')"})json"),
                Query("C", R"({"target": "nothing.here"})")}));
  const data::Frames& series = *responses.at("A").Frames;
  ASSERT_EQ(series.size(), 2);
  EXPECT_EQ(series[0]->Fields[0]->Find<Time>(0)->Unix(), At(1));
  EXPECT_EQ(data::testkit::CellsText(*series[0]->Fields[1]), "1 2.5 null 4");
  EXPECT_EQ(series[0]->Fields[1]->LabelsOrEmpty().String(), "name=dc.a");
  EXPECT_EQ(data::testkit::CellsText(*series[1]->Fields[1]), "+Inf -Inf null null");
  // The two-minute groups begin at even minutes: minute 1 alone gives 1, minutes 2 and 3 give 2.5
  // despite the gap, and minute 4 gives 4.
  EXPECT_EQ(data::testkit::CellsText(*responses.at("B").Frames->at(0)->Fields[1]), "1 2.5 4");
  // A name that matches no series is an empty result, whereas an unknown function makes Graphite
  // refuse the request.
  EXPECT_TRUE(responses.at("C").Frames->empty());
  EXPECT_FAILS(Ask({Query("A", R"json({"target": "unheardOf(dc.a)"})json")}),
               "request failed, status: 400 Bad Request");
}

TEST_F(RealGraphite, AnswersThroughTheWholeServer) {
  Console console;
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "g", "uid": "g", "type": "graphite",
                             "access": "proxy", "url": "%s"})",
                                                          server->URL())),
              Answered(200));
  // The API takes the range in milliseconds. B doubles each value of A, so 1, 2.5, null, 4 become
  // 2, 5, null, 8; the three zeros after each time turn seconds into milliseconds.
  EXPECT_THAT(admin.Post("/api/ds/query", text::Format(R"({"from": "%d", "to": "%d", "queries": [
                  {"refId": "A", "datasource": {"uid": "g"}, "target": "dc.a"},
                  {"refId": "B", "datasource": {"uid": "__expr__"}, "type": "math", "expression": "$A * 2"}]})",
                                                       range.From.UnixMilli(), range.To.UnixMilli())),
              Answered(200, text::Format(R"({"results": {"B": {"frames": [{
                  "schema": {"fields": [{}, {"labels": {"name": "dc.a"}}]},
                  "data": {"values": [[%d000, %d000, %d000, %d000], [2, 5, null, 8]]}}]}}})",
                                         At(1), At(2), At(3), At(4))));
}

}  // namespace
}  // namespace lumeris::graphite
