/*
 * Runs the log data source against a local HTTP peer with canned answers, and checks both what
 * reaches the peer and what comes back. Tests on the fixture set the peer's status and body or the
 * data source's path, then go through `Ask` for queries or `Call` for look-ups; both clear the
 * recorded targets first, so each check sees only its own requests. The service and what it keeps
 * for the data source live as long as one test, so a changed path needs a changed `updated` as
 * well. Steps and variables are tested on the parsing functions alone, and the last test goes
 * through a whole server.
 */
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

#include <filesystem>

#include "base/http/testkit/peer.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/tsdb/zephrinlog/frame.h"
#include "pkg/tsdb/zephrinlog/query.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::zephrinlog {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

// A success without any data, which becomes a response with an empty list of frames rather than an
// error.
constexpr std::string_view NoData = R"({"status": "success"})";

// Keeps a copy of each response, so that a test can check that exactly one was sent as well as
// what it held.
class Sender final : public backend::CallResourceResponseSender {
 public:
  Result<> Send(const backend::CallResourceResponse& response) override {
    Sent.push_back(response);
    return {};
  }

  std::vector<backend::CallResourceResponse> Sent;
};

/// Over an hour from the second 1,600,000,000 on, a point every 15 seconds.
backend::DataQuery Query(std::string refID, std::string json) {
  return {.RefID = std::move(refID),
          .Interval = 15s,
          .TimeRange = {.From = Time::FromUnix(1'600'000'000), .To = Time::FromUnix(1'600'003'600)},
          .JSON = std::move(json)};
}

class ZephrinLog : public testing::Test {
 protected:
  // Builds the settings afresh for each request from `path` and `updated`. The update time tells
  // the service that the settings have changed; with a new path alone, it could go on using the
  // old URL.
  backend::PluginContext Caller() const {
    backend::PluginContext caller;
    caller.DataSourceInstanceSettings.emplace().URL = peer.URL() + path;
    caller.DataSourceInstanceSettings->Updated = Time::FromUnix(updated);
    return caller;
  }

  Result<backend::QueryDataResponse> Ask(std::vector<backend::DataQuery> queries) {
    peer.Targets.clear();
    return service.QueryData({}, {.PluginContext = Caller(), .Headers = headers, .Queries = std::move(queries)});
  }

  // The headers are a mixture on purpose: an empty cookie, a token with two values, a name in
  // capitals and one that has no business at the log database. ResourceCallsReachOnlyLookUps
  // checks what becomes of each.
  Result<> Call(std::string method, std::string url) {
    peer.Targets.clear();
    return service.CallResource({},
                                {.PluginContext = Caller(),
                                 .Method = std::move(method),
                                 .URL = std::move(url),
                                 .Headers = {{"cookie", {""}},
                                             {"x-id-token", {"id", "other"}},
                                             {"AUTHORIZATION", {"Bearer x"}},
                                             {"X-Other", {"other"}}}},
                                sender);
  }

  http::testkit::Peer peer{std::string(NoData)};
  std::string path;
  int64_t updated = 1;
  std::map<std::string, std::string> headers;
  // `Call` does not empty it, so a test that counts responses clears `Sent` itself.
  Sender sender;
  tracing::testkit::RecordingTracer tracer;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  const testkit::Toggles toggles;
  lumeris::testkit::ManualClock clock;
  // Declared last because it holds references to the members above: it is built after them and
  // destroyed before them.
  Service service{*clients, toggles, tracer, clock};
};

TEST_F(ZephrinLog, SendsWhatTheQuerySays) {
  constexpr std::string_view Times = "end=1600003600000000000&query=x&start=1600000000000000000";
  // Each case is the path below the peer's URL, the query's model and the expected target. An
  // instant query sends only the end of the range, as `time`. The third path loses its doubled
  // slash, its "." segment and its query, but keeps the escaped slash. Its step is 10 times the 15
  // s of the request, 150000ms; the model's own `intervalMs` of 5 has no say.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"", R"({"expr": "x"})",
       text::Format("/zephrinLog/api/v1/query_range?direction=backward&%s&step=15000ms", Times)},
      {"/base/", R"({"expr": "{a=\"b c\"}", "queryType": "instant", "direction": "forward", "maxLines": 7})",
       "/base/zephrinLog/api/v1/query?direction=forward&limit=7&query=%7Ba%3D%22b+c%22%7D&time=1600003600000000000"},
      {"//a%2Fb/./c?d=e", R"({"expr": "x", "resolution": 10, "intervalMs": 5})",
       text::Format("/a%%2Fb/c/zephrinLog/api/v1/query_range?direction=backward&%s&step=150000ms", Times)},
  };
  for (const auto& [below, model, target] : cases) {
    path = below;
    // Makes the settings count as changed, so that the service takes up the new path.
    ++updated;
    EXPECT_EQ(MUST(MUST(Ask({Query("A", model)})).MarshalJSON()), R"({"results":{"A":{"frames":[]}}})") << model;
    EXPECT_THAT(peer.Targets, ElementsAre(target)) << model;
    // The tag belongs to volume queries only, which the request further down shows.
    EXPECT_FALSE(peer.Asked.Header.Has("X-Query-Tags"));
  }

  // The headers of a request are passed on whatever the case of their names, and `FromAlert` also
  // changes the name of the span checked below.
  headers = {{"x-id-token", "id"}, {"FromAlert", "true"}};
  MUST(Ask({Query("A", R"({"expr": "x", "volumeQuery": true})")}));
  EXPECT_EQ(peer.Asked.Header.Get("X-Query-Tags"), "Source=logvolhist");
  EXPECT_EQ(peer.Asked.Header.Get("X-ID-Token"), "id");
  EXPECT_EQ(peer.Asked.Header.Get("FromAlert"), "true");

  // One span ends for each query, so index 1 is the second case above, the instant query. Its span
  // has the start of the range too, although the request to the peer left that out. The times are
  // in nanoseconds: 1,600,000,000 s becomes 1,600,000,000,000,000,000.
  const tracing::testkit::RecordedSpan span = tracer.Ended().at(1);
  EXPECT_EQ(span.Name, "alerting.zephrinlog");
  EXPECT_THAT(span.Attributes,
              ElementsAre(Pair("expr", tracing::AttributeValue(R"({a="b c"})")),
                          Pair("start_unixnano", tracing::AttributeValue(int64_t{1'600'000'000'000'000'000})),
                          Pair("stop_unixnano", tracing::AttributeValue(int64_t{1'600'003'600'000'000'000}))));
}

// Query A is sound and only B is bad, yet the whole request fails and the peer hears nothing. That
// holds only while all models are parsed before the first query is sent. The first two cases also
// show that types and directions must match in case.
TEST_F(ZephrinLog, ABadModelFailsTheRequestBeforeAnythingIsSent) {
  const std::pair<std::string, std::string> cases[] = {
      {R"({"queryType": "Range"})", "invalid queryType: Range"},
      {R"({"direction": "BACKWARD"})", "invalid queryDirection: BACKWARD"},
      {R"({"expr": 1})", "expr"},
      {"", "unexpected end of JSON input"},
  };
  for (const auto& [model, error] : cases) {
    EXPECT_FAILS(Ask({Query("A", R"({"expr": "x"})"), Query("B", model)}), HasSubstr(error)) << model;
    EXPECT_THAT(peer.Targets, IsEmpty());
  }
}

// The request as a whole succeeds, hence the `MUST`, and the error is in the response of query A.
// The text comes from a non-empty string `message`, whatever the case of its key, or else from the
// body as it stands, or from the status line when the body is empty. An answer with status 200 can
// fail as well, by its own `status`, by broken JSON or by a result that does not fit a frame.
TEST_F(ZephrinLog, AFailedAnswerFailsItsOwnQuery) {
  const std::tuple<int, std::string, std::string> cases[] = {
      {400, R"({"Message": "parse error", "status": 1})", "parse error"},
      {500, "too many lines\n", "too many lines\n"},
      {404, R"({"message": ""})", R"({"message": ""})"},
      {404, R"({"message": 1})", R"({"message": 1})"},
      {302, "", "302 Found"},
      {200, R"({"status": "error", "errorType": "timeout", "error": "too slow"})", "timeout: too slow"},
      {200, R"({"data": {"resultType": "vector", "result": [{"value": [1, "1"]}], "stats")",
       "unexpected end of JSON input at line 1, column 75"},
      {200, R"({"data": {"resultType": "string", "result": [1, "x"]}})", "invalid fields in logs frame"},
      {200, R"({"data": ["a"]})", "missing fields in frame"},
      {200, R"({"data": {"resultType": "vector", "result": [{"histogram": [1, {}]}]}})",
       "invalid fields in metric frame"},
  };
  for (const auto& [status, body, error] : cases) {
    // Status and body stay set on the peer until the next case replaces both.
    peer.Status = status;
    peer.Body = body;
    const backend::DataResponse response = MUST(Ask({Query("A", R"({"expr": "x"})")})).Responses.at("A");
    ASSERT_TRUE(response.Error) << body;
    EXPECT_EQ(response.Error->Text(), error);
    // No part of a result is kept beside an error. In the cut-off answer the vector is already
    // complete when the text ends after 74 characters, and still no frame comes back.
    EXPECT_FALSE(response.Frames) << body;
  }
}

// Both queries get the same answer from the peer, so the differences between A and B come from
// their models alone.
TEST_F(ZephrinLog, SeriesAreNamed) {
  peer.Body = R"({"data": {"resultType": "matrix", "result": [
      {"metric": {"job": "a\"", "job1": "b"}, "values": [[1, "1"], [2, "NaN"]]}, {"values": []}],
      "stats": {"ingester": {}, "summary": {"execTime": 0.5, "totalLinesProcessed": 7, "totalBytesProcessed": "8"}}}})";
  const backend::QueryDataResponse response =
      MUST(Ask({Query("A", R"({"expr": "x"})"),
                Query("B", R"({"expr": "x", "queryType": "instant", "legendFormat": "{{job1}}-{{ job }}{{c}} {{"})")}));
  const data::Frames& range = *response.Responses.at("A").Frames;
  const data::FramePtr first = range.at(0);
  // `job1` stands before `job` because the order is that of whole pairs: in `job1=` and `job=` the
  // first difference is "1" against "=", and "1" is the lower character.
  EXPECT_EQ(first->Name, R"({job1="b", job="a\""})");
  EXPECT_EQ(range.at(1)->Name, "{}");
  EXPECT_EQ(first->Meta->ExecutedQueryString, "Expr: x\nStep: 15s");
  // The step of 15 s in milliseconds. The instant query has no step, so at the end of this test
  // its time field has no config and its query string no step line.
  EXPECT_EQ(first->Fields[0]->Config->Interval, 15'000);
  EXPECT_EQ(first->Fields[1]->Config->DisplayNameFromDS, first->Name);
  // Statistics belong to the whole answer and are attached to the first frame only, so that they
  // are not counted once for each series.
  EXPECT_EQ(MUST(json::Marshal(range.at(1)->Meta)),
            R"({"type":"timeseries-many","executedQueryString":"Expr: x\nStep: 15s"})");

  std::vector<std::string> stats;
  for (const data::QueryStat& stat : first->Meta->Stats) {
    stats.push_back(text::Format("%s %v%s", stat.DisplayName, stat.Value, stat.Unit));
  }
  // All statistics are listed even when the answer lacks them; a missing one is 0. So is one of
  // the wrong type: `totalBytesProcessed` is the text "8" and shows as 0, while the number 7 for
  // the lines is taken.
  EXPECT_THAT(stats, testing::SizeIs(15));
  EXPECT_THAT(std::span(stats).first(6),
              ElementsAre("Summary: bytes processed per second 0Bps", "Summary: lines processed per second 0",
                          "Summary: total bytes processed 0decbytes", "Summary: total lines processed 7",
                          "Summary: exec time 0.5s", "Ingester: total reached 0"));

  const data::FramePtr instant = response.Responses.at("B").Frames->at(0);
  // Spaces inside the braces do not matter, a label that the series lacks becomes empty text, and
  // braces that never close stay as they are: "b", "-", `a"`, nothing, then " {{".
  EXPECT_EQ(instant->Name, "b-a\" {{");
  EXPECT_EQ(instant->Meta->ExecutedQueryString, "Expr: x");
  EXPECT_FALSE(instant->Fields[0]->Config);
}

// An id is made of the time, a hash of line and labels, a number for repeats and the refID. The
// first line with a given time and hash has no number, the next ones get 1 and 2. The second
// stream has other labels and so another hash, and its count starts anew. The labels are hashed in
// sorted order, though the answer gives `b` before `a`.
TEST_F(ZephrinLog, LogLinesHaveIds) {
  peer.Body = R"({"data": {"resultType": "streams", "result": [
      {"stream": {"b": "2", "a": "1"}, "values": [["1600000000000000001", "x"], ["1600000000000000001", "x"]]},
      {"stream": {}, "values": [["1600000000000000001", "x"], ["1600000000000000001", "x"],
                                ["1600000000000000001", "x"]]}], "stats": 1}})";
  const data::FramePtr frame = MUST(Ask({Query("A", R"({"expr": "x"})")})).Responses.at("A").Frames->at(0);
  // `stats` is a number here instead of an object; it is passed over and does not fail the query.
  // Log lines have no step in their query string, even for a range query.
  EXPECT_EQ(MUST(json::Marshal(frame->Meta)),
            R"({"custom":{"frameType":"LabeledTimeValues"},"executedQueryString":"Expr: x"})");
  EXPECT_EQ(text::Join(frame->Fields, " ", [](const data::FieldPtr& field) { return field->Name; }),
            "labels Time Line tsNs id");
  // The hashes of `x_{"a":"1","b":"2"}` and `x_{}`.
  EXPECT_EQ(data::testkit::CellsText(*frame->Fields[4]),
            "1600000000000000001_9931170c_A 1600000000000000001_9931170c_1_A 1600000000000000001_24ba952_A "
            "1600000000000000001_24ba952_1_A 1600000000000000001_24ba952_2_A");

  // Without a single stream there is still one frame with all five fields.
  peer.Body = R"({"data": {"resultType": "streams", "result": []}})";
  EXPECT_THAT(MUST(Ask({Query("A", R"({"expr": "x"})")})).Responses.at("A").Frames->at(0)->Fields, testing::SizeIs(5));
}

// Allowed URLs go to the peer as they were written, with escapes intact, and the answer comes back
// unread: the body here is not even JSON. Dots after the question mark do no harm, since they are
// not part of the path.
TEST_F(ZephrinLog, ResourceCallsReachOnlyLookUps) {
  peer.Body = "any [text";
  path = "/base";
  const std::pair<std::string, std::string> allowed[] = {
      {"labels?start=1&end=%202", "/base/zephrinLog/api/v1/labels?start=1&end=%202"},
      {"label/a%2Fb/values", "/base/zephrinLog/api/v1/label/a%2Fb/values"},
      {"series?match[]={a=\"..\"}/../", "/base/zephrinLog/api/v1/series?match[]={a=\"..\"}/../"},
  };
  for (const auto& [url, target] : allowed) {
    sender.Sent.clear();
    ASSERT_OK(Call("GET", url));
    EXPECT_THAT(peer.Targets, ElementsAre(target));
    ASSERT_EQ(sender.Sent.size(), 1U);
    EXPECT_EQ(sender.Sent[0].Status, 200);
    EXPECT_EQ(sender.Sent[0].Body, "any [text");
    EXPECT_THAT(sender.Sent[0].Headers, ElementsAre(Pair("content-type", ElementsAre("application/json"))));
  }
  // These look at the last request of the loop. Of two values the first is sent, names match in
  // any case, and the empty cookie and the unlisted header are left out.
  EXPECT_EQ(peer.Asked.Header.Get("X-ID-Token"), "id");
  EXPECT_EQ(peer.Asked.Header.Get("Authorization"), "Bearer x");
  EXPECT_FALSE(peer.Asked.Header.Has("Cookie"));
  EXPECT_FALSE(peer.Asked.Header.Has("X-Other"));

  // The question mark after "labels" is required. Dot segments are refused in plain and in escaped
  // form, and also when they appear only once escaped slashes are decoded: `a%2f..%2f..%2fx` is
  // `a/../../x`. An escaped slash alone is fine, as in `a%2Fb` above.
  for (const std::string url : {"labels", "query?query=x", "/labels?", "label/../../x", "label/%2e%2E/%2e./x",
                                "label/a%2f..%2f..%2fx", "label/./x", "label/.."}) {
    EXPECT_FAILS(Call("GET", url), "invalid resource URL: " + url);
    EXPECT_THAT(peer.Targets, IsEmpty()) << url;
  }
  EXPECT_FAILS(Call("POST", "labels?"), "invalid resource method: POST");
  peer.Status = 400;
  // For a status other than success the peer's body becomes the error, and this look-up fails as a
  // whole.
  EXPECT_FAILS(Call("GET", "labels?"), "any [text");
}

TEST(ZephrinLogQueries, HaveTheirStepAndVariables) {
  // Parses a single query, without sending anything, and returns its step as text. The range is
  // set by moving its end.
  const auto step = [](Duration interval, Duration range, std::string_view resolution) {
    backend::DataQuery query = Query("A", text::Format(R"({"resolution": %s})", resolution));
    query.Interval = interval;
    query.TimeRange.To = query.TimeRange.From + range;
    return FormatDuration(MUST(ParseQuery({.PluginContext = {}, .Headers = {}, .Queries = {query}})).at(0).Step);
  };
  EXPECT_EQ(step(15s, 1h, "2"), "30s");
  // A long range raises the step to limit the number of points: 24 h at 1 s would be 86,400, while
  // 7.855 s gives just under 11,000.
  EXPECT_EQ(step(1s, 24h, "1"), "7.855s");
  EXPECT_EQ(step(1s, 1h, "10"), "10s");
  // A resolution that is not accepted counts as 1, even 6 and 9, which lie between accepted ones.
  // The last value would overflow if it were multiplied first.
  for (const std::string_view other : {"0", "-1", "6", "9", "11", "9223372036854775807"}) {
    EXPECT_EQ(step(1s, 1h, other), "1s") << other;
  }
  // Ten times the longest duration must stay at the limit instead of wrapping round, so the result
  // equals that for a resolution of 1.
  EXPECT_EQ(step(Duration::max(), Duration::max(), "10"), step(Duration::max(), 1s, "1"));

  // `$__interval` is the beginning of `$__interval_ms`, and `$__range` of two others, so the
  // longer names have to be recognised first; otherwise "1m_ms" would be left over. Unknown
  // variables stay untouched.
  constexpr std::string_view All =
      "$__interval_ms $__interval $__range_ms $__range_s $__range "
      "${__interval_ms} ${__interval} ${__range_ms} ${__range_s} ${__range} $__other";
  EXPECT_EQ(InterpolateVariables(All, 90s, 90s), "90000 1m 90000 90 90s 90000 1m 90000 90 90s $__other");
  // An interval below a millisecond is 0 in milliseconds but "1ms" as a duration, never an empty
  // one. Seconds are rounded: 1500 ms gives 2, and 1499 ms below gives 1.
  EXPECT_EQ(InterpolateVariables(All, 1us, 1500ms), "0 1ms 1500 2 2s 0 1ms 1500 2 2s $__other");
  EXPECT_EQ(InterpolateVariables("[$__range]", 1s, 1499ms), "[1s]");
}

/// The shipped manifest is in a folder that the server passes over.
TEST(ZephrinLogOnTheServer, AnswersQueriesAndLookUps) {
  // Comes first so that the folder outlives the server that reads from it.
  const testkit::TempFolder folder;
  const std::filesystem::path root = folder / "public";
  // The source path is relative, so the test has to run where "public" is. Working on a copy
  // leaves the shipped tree as it is when the folder is renamed.
  std::filesystem::copy("public", root, std::filesystem::copy_options::recursive);
  const std::filesystem::path plugins = root / "app/plugins/datasource";
  std::filesystem::rename(plugins / "zephrinlog", plugins / "logs");

  http::testkit::Peer peer{std::string(NoData)};
  testkit::Console console("[server]\nstatic_root_path = " + root.string());
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "logs", "uid": "logs", "type": "zephrinlog",
                                                              "access": "proxy", "url": "%s"})",
                                                          peer.URL())),
              testkit::Answered(200));

  // The time 1 is in seconds and the value is text; the frame has 1000 milliseconds and the number
  // 5.
  peer.Body = R"({"data": {"resultType": "vector", "result": [{"metric": {"a": "1"}, "value": [1, "5"]}]}})";
  EXPECT_THAT(admin.Post("/api/ds/query", R"({"from": "0", "to": "1000", "queries": [
                  {"refId": "A", "datasource": {"uid": "logs"}, "expr": "x", "queryType": "instant"}]})"),
              testkit::Answered(200, R"({"results": {"A": {"frames": [
                  {"schema": {"name": "{a=\"1\"}"}, "data": {"values": [[1000], [5]]}}]}}})"));

  peer.Body = R"(["a"])";
  EXPECT_THAT(admin.Get("/api/datasources/uid/logs/resources/labels?start=1"), testkit::Answered(200, R"(["a"])"));
  EXPECT_EQ(peer.Targets.back(), "/zephrinLog/api/v1/labels?start=1");
  EXPECT_THAT(admin.Get("/api/datasources/uid/logs/resources/label/%2e%2e/%2e%2e/x"), testkit::Answered(500));
  // One request for the query and one for the labels. The refused look-up added none.
  EXPECT_EQ(peer.Targets.size(), 2U);
}

}  // namespace
}  // namespace lumeris::zephrinlog
