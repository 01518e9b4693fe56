/*
 * Drives `QueryData` against a scripted transport and compares the frames, errors, requests and
 * spans that come out. A test puts JSON texts into `Bodies`, `Ask` builds a request and a new
 * `QueryData`, and `server` answers each HTTP request from `Bodies` and notes it in `Requests`.
 * `Answer` renders the first query's frames and error as one text. What a step leaves in `Bodies`,
 * `Wide` and `Requests` still holds for the later steps of the same test.
 */
#include "pkg/tsdb/prometheus/querydata/query_data.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/answer.h"
#include "pkg/expr/mathexp/testkit/values.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::querydata {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr std::string_view Vector =
    R"({"status":"success","data":{"resultType":"vector","result":[{"metric":{"a":"1"},"value":[10,"1"]}]}})";
// The second series has no labels and no sample at 0 s. So one text shows both how a series
// without labels is named and how a wide frame fills a gap.
constexpr std::string_view Matrix =
    R"({"status":"success","data":{"resultType":"matrix","result":[{"metric":{"a":"1"},"values":[[0,"1"],[15,"2"]]},)"
    R"({"metric":{},"values":[[15,"3"]]}]}})";
constexpr std::string_view Exemplars =
    R"({"status":"success","data":[{"seriesLabels":{"a":"1"},"exemplars":[{"labels":{"id":"x"},"value":"7","timestamp":9}]}]})";

/// A scripted server, and what a data source has in front of it.
class PrometheusStreaming : public testing::Test {
 protected:
  Result<backend::QueryDataResponse> Ask(std::vector<std::string> models,
                                         std::map<std::string, std::string> headers = {}) {
    backend::QueryDataRequest request{.Headers = std::move(headers)};
    for (std::string& model : models) {
      // The ID comes from the number of queries added so far: the first gets 'A' + 0, "A", the
      // second "B". `Answer` relies on the first being "A".
      request.Queries.push_back({.RefID = std::string(1, static_cast<char>('A' + request.Queries.size())),
                                 .TimeRange = {Time::FromUnix(5), Time::FromUnix(35)},
                                 .JSON = std::move(model)});
    }
    // Made anew for each call, so that a test can switch `Wide` between two calls. The interval is
    // left empty; the expected step of 15s comes about without one.
    const QueryData queries({http::Client{.Transport = server}, "", "http://db"}, "", Wide, &tracer,
                            log::New("tsdb.prometheus"));
    return queries.Execute({}, request);
  }

  /// The frames of the first query, and its error.
  std::string Answer(std::string model) {
    const backend::DataResponse response = MUST(Ask({std::move(model)})).Responses.at("A");
    std::string text =
        text::Join(*response.Frames, "", [](const auto& frame) { return data::testkit::FrameText(*frame); });
    return response.Error ? text + "error: " + std::string(response.Error->Text()) : text;
  }

  // Answers by the last segment of the path: "query_range" serves "/api/v1/query_range". A name
  // that is missing stands for a server that can't be reached.
  std::map<std::string, std::string, std::less<>> Bodies;
  std::vector<http::Request> Requests;
  bool Wide = false;
  tracing::testkit::RecordingTracer tracer;

  const http::Sender server = http::RoundTripperFunc([this](http::Request request) -> Result<http::Response> {
    // Looked up before the request is moved away. The iterator points into `Bodies`, so it stays
    // good after the move, and a refused request is noted too.
    const auto body = Bodies.find(text::CutLast(request.URL.Path, "/").After);
    Requests.push_back(std::move(request));
    if (body == Bodies.end()) {
      return errors::New("connection refused");
    }
    http::Response response;
    response.Body = std::make_unique<io::StringReader>(body->second);
    return response;
  });
};

// Both kinds are asked for at once, and the instant answer's frame comes first. A frame is named
// after the labels of its series, or after the expression, "up", if it has none. Each frame has
// its own times: "up" has only 00:00:15.
TEST_F(PrometheusStreaming, SeriesBecomeNamedFrames) {
  Bodies = {{"query", std::string(Vector)}, {"query_range", std::string(Matrix)}};
  const std::string executed = R"(,"executedQueryString":"Expr: up\nStep: 15s"})";
  const std::string vector = R"({"type":"timeseries-many","custom":{"resultType":"vector"})" + executed;
  const std::string matrix = R"({"type":"timeseries-many","custom":{"resultType":"matrix"})" + executed;
  EXPECT_EQ(Answer(R"({"expr":"up","range":true,"instant":true})"), R"("{a=\"1\"}" "" )" + vector + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:10Z
"Value" []float64 {"a":"1"} {"displayNameFromDS":"{a=\"1\"}"}: 1
"{a=\"1\"}" "" )" + matrix + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:00Z 1970-01-01T00:00:15Z
"Value" []float64 {"a":"1"} {"displayNameFromDS":"{a=\"1\"}"}: 1 2
"up" "" )" + matrix + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:15Z
"Value" []float64 {} {"displayNameFromDS":"up"}: 3
)");

  EXPECT_THAT(Answer(R"({"expr":"up","instant":true,"legendFormat":"__auto"})"),
              AllOf(testing::StartsWith(R"("" "")"), HasSubstr(R"("Value" []float64 {"a":"1"} null: 1)")));

  // The two series now share the times 0 s and 15 s. "up" has no sample at 0 s, so its column
  // starts with null, which is why the columns are `[]*float64`. The model names neither kind and
  // gets a range query.
  Wide = true;
  EXPECT_EQ(Answer(R"({"expr":"up"})"),
            R"("" "" {"type":"timeseries-wide","custom":{"resultType":"matrix"})" + executed + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:00Z 1970-01-01T00:00:15Z
"{a=\"1\"}" []*float64 {"a":"1"} null: 1 2
"up" []*float64 {} null: null 3
)");
}

TEST_F(PrometheusStreaming, ExemplarsAreAnExtra) {
  const std::string model = R"({"expr":"up","exemplar":true})";
  Bodies = {{"query_range", std::string(Matrix)}, {"query_exemplars", std::string(Exemplars)}};
  EXPECT_THAT(Answer(model),
              testing::EndsWith(
                  R"("exemplar" "" {"custom":{"resultType":"exemplar"},"executedQueryString":"Expr: up\nStep: 15s"}
"Time" []time.Time null null: 1970-01-01T00:00:09Z
"Value" []float64 null null: 7
"a" []string null null: 1
"id" []string null null: x
)"));

  const testkit::LogCapture capture;
  // An empty body, one that isn't JSON, an error from the server, and an answer without its last
  // two characters, "]}". In the last, the exemplar itself is complete, and still no exemplar
  // frame may appear.
  const std::string_view broken[] = {"", "<html>", R"({"status":"error","errorType":"a","error":"b"})",
                                     Exemplars.substr(0, Exemplars.size() - 2)};
  for (const std::string_view body : broken) {
    Bodies["query_exemplars"] = body;
    EXPECT_THAT(Answer(model), AllOf(HasSubstr("\"up\""), Not(HasSubstr("exemplar")), Not(HasSubstr("error"))));
  }
  Bodies.erase("query_exemplars");
  EXPECT_THAT(Answer(model), HasSubstr("\"up\""));
  // Four broken bodies and one refused connection, each logged once while the query itself
  // succeeds.
  EXPECT_EQ(capture.Find("Exemplar query failed").size(), 5);
}

TEST_F(PrometheusStreaming, ExpressionsReadWideSeriesLikeOthers) {
  const auto result = [](std::string_view type, std::string_view series) {
    return text::Format(R"({"status":"success","data":{"resultType":"%s","result":[%s]}})", type, series);
  };
  // The third sample is 1 s later than the others, so a wide frame has gaps that must not be taken
  // for values. NaN is a value and has to come through.
  constexpr std::string_view Samples =
      R"({"metric":{"a":"1"},"value":[10,"1"]},{"metric":{"a":"2"},"value":[10,"NaN"]},)"
      R"({"metric":{},"value":[11,"3"]})";
  // Only the last case asks for these. Its expected text has the series alone, so exemplars must
  // not show up among the values.
  Bodies["query_exemplars"] = Exemplars;
  const std::tuple<std::string_view, std::string, std::string_view> cases[] = {
      {R"({"expr":"up","instant":true})", result("vector", Samples),
       "number {a=\"1\"}{a=1} 1\nnumber {a=\"2\"}{a=2} NaN\nnumber up{} 3"},
      {R"({"expr":"up","instant":true})", result("vector", ""), ""},
      {R"({"expr":"up","range":true})", result("matrix", ""), ""},
      {R"({"expr":"up","range":true,"exemplar":true})",
       result("matrix", R"({"metric":{"a":"1"},"values":[[0,"1"],[15,"2"]]})"), "series {a=\"1\"}{a=1} 0:1 15:2"},
  };
  for (const auto& [model, body, values] : cases) {
    Bodies["query"] = Bodies["query_range"] = body;
    for (const bool wide : {false, true}) {
      Wide = wide;
      const auto answer = MUST(Ask({std::string(model)}));
      EXPECT_EQ(mathexp::testkit::Text(MUST(expr::ReadAnswer(answer, "prometheus", log::New("test")))), values)
          << wide << model;
    }
  }
}

TEST_F(PrometheusStreaming, AlertsAreMarkedAndGetNoExemplars) {
  Bodies = {{"query_range", std::string(Matrix)}, {"query_exemplars", std::string(Exemplars)}};
  const auto paths = [&](std::string_view fromAlert) {
    // `Requests` grows from call to call; without this, the second list would begin with the first
    // call's path.
    Requests.clear();
    MUST(Ask({R"({"expr":"up","exemplar":true})"}, {{"FromAlert", std::string(fromAlert)}}));
    EXPECT_EQ(Requests.front().Header.Get("FromAlert"), fromAlert);
    return text::Join(Requests, " ", [](const http::Request& request) { return request.URL.Path; });
  };
  EXPECT_EQ(paths("true"), "/api/v1/query_range");
  // The mark is "true" in just this spelling. "True" is passed on unchanged, but the query still
  // gets exemplars.
  EXPECT_EQ(paths("True"), "/api/v1/query_range /api/v1/query_exemplars");
}

TEST_F(PrometheusStreaming, WhatTheServerReportsFailsOneQuery) {
  const std::string model = R"({"expr":"up","instant":true,"range":true})";
  Bodies = {{"query", R"({"status":"error","errorType":"bad_data","error":"no"})"},
            {"query_range", R"({"status":"error","errorType":"timeout","error":"slow"})"}};
  EXPECT_EQ(Answer(model), "error: bad_data: no timeout: slow");

  // What is cut off must not look complete.
  Bodies["query_range"] = Matrix.substr(0, Matrix.size() - 30);
  // With 30 characters less, the text ends in `{"metr`, the start of the second series. The first
  // one was complete, but the error must come first in the text, so no frame of it may remain.
  EXPECT_THAT(Answer(model), testing::StartsWith("error: bad_data: no "));
  EXPECT_THAT(Answer(R"({"expr":"up"})"), testing::StartsWith("error: "));
  Bodies["query_range"] = std::string(Matrix) + "<html>";
  EXPECT_THAT(Answer(R"({"expr":"up"})"), testing::StartsWith("error: "));
}

TEST_F(PrometheusStreaming, EverythingElseFailsTheRequest) {
  Bodies = {{"query_range", std::string(Matrix)}, {"query", "<html>Bad gateway</html>"}};
  const std::string good = R"({"expr":"up"})";
  // The first query would succeed on its own, but a body that isn't JSON at all fails both.
  EXPECT_FAILS(Ask({good, R"({"expr":"up","instant":true})"}), "received empty response from prometheus");
  EXPECT_FAILS(Ask({good, R"({"expr":1})"}), HasSubstr("expr"));
  Bodies.erase("query_range");
  EXPECT_FAILS(Ask({good}), HasSubstr("connection refused"));
}

TEST_F(PrometheusStreaming, EachQueryHasASpan) {
  Bodies = {{"query_range", std::string(Matrix)}};
  MUST(Ask({R"_({"expr":"rate(up[$__interval])"})_"}));
  const auto spans = tracer.Ended();
  ASSERT_EQ(spans.size(), 1);
  EXPECT_EQ(spans[0].Name, "datasource.prometheus");
  // The expression is the one with `$__interval` filled in, and the times are the range set in
  // `Ask`, 5 s and 35 s, in nanoseconds.
  EXPECT_EQ(spans[0].Attributes,
            (std::map<std::string, tracing::AttributeValue>{{"expr", "rate(up[15s])"},
                                                            {"start_unixnano", int64_t{5'000'000'000}},
                                                            {"stop_unixnano", int64_t{35'000'000'000}}}));
}

}  // namespace
}  // namespace lumeris::querydata
