/*
 * Tests the path from a query's JSON model to frames or errors, against a server scripted in
 * memory. A test fills `Replies` by the last part of the URL path, calls Ask or Answer, and then
 * compares the frame text, the recorded `Requests` and `Headers`, or the captured log. Each call
 * builds a new Buffered, while the records pile up in the fixture, so tests clear them between
 * steps where they count. One test needs real connections and uses a TestServer instead.
 */
#include "pkg/tsdb/prometheus/buffered/buffered.h"

#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/tsdb/prometheus/buffered/api_error.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::buffered {
namespace {

using testing::HasSubstr;

// "infos" is a member the decoder doesn't know, so each reply made here also checks that such
// members are skipped.
std::string Success(std::string_view resultType, std::string_view result) {
  return text::Format(R"({"status":"success","data":{"resultType":"%s","result":%s},"infos":[]})", resultType, result);
}

// The series differ in length, 3 points and 1, and hold values that JSON numbers can't express.
const std::string Matrix = Success("matrix", R"([{"metric":{"a":"1"},"values":[[0.001,"1"],[15,"NaN"],[30,"3"]]},)"
                                             R"({"metric":{},"values":[[15,"-Inf"]]}])");
const std::string Vector = Success("vector", R"([{"metric":{"__name__":"up","a":"1"},"value":[1.001,"1"]}])");
constexpr std::string_view Refusal = R"({"status":"error","errorType":"bad_data","error":"no"})";

/// Gives the text, and then the failure if there is one.
class ReplyBody final : public io::Reader {
 public:
  ReplyBody(std::string text, std::optional<Error> failure) : text(std::move(text)), failure(std::move(failure)) {}

  // The failure takes the place of the end of the text, so a decoder has been given every byte
  // before it meets it.
  Result<size_t> Read(std::span<char> buffer) override {
    const size_t count = TRY(text.Read(buffer));
    return count == 0 && failure ? Result<size_t>(*failure) : count;
  }

 private:
  io::StringReader text;
  const std::optional<Error> failure;
};

/// A scripted server, and what a data source has in front of it.
class PrometheusBuffered : public testing::Test {
 protected:
  struct Reply {
    std::string Body;
    int Status = 200;
    std::optional<Error> Failure = std::nullopt;  ///< Breaks off the body.
  };

  // Queries are named by their position, "A" first and "B" next. The range from 5 s to 35 s
  // doesn't lie on multiples of a 15 s step, so that aligning it shows in the requests.
  Result<backend::QueryDataResponse> Ask(std::vector<std::string> models,
                                         std::map<std::string, std::string> headers = {}) {
    backend::QueryDataRequest request{.Headers = std::move(headers)};
    for (std::string& model : models) {
      request.Queries.push_back({.RefID = std::string(1, static_cast<char>('A' + request.Queries.size())),
                                 .TimeRange = {Time::FromUnix(5), Time::FromUnix(35)},
                                 .JSON = std::move(model)});
    }
    // Applies the middlewares that a query puts into its context; without it the mark of an alert
    // would never reach the server.
    const http::Sender chain =
        backend::httpclient::Chain({}, std::vector{backend::httpclient::ContextualMiddleware()}, server);
    // The URL has a parameter of its own, which must survive in each request.
    const Buffered queries(MUST(CreateClient(chain, "http://db?tenant=1")), "", &tracer, log::New("tsdb.prometheus"));
    return queries.ExecuteTimeSeriesQuery({}, request);
  }

  /// The frames of the first query, or its error.
  std::string Answer(std::string model) {
    // A request that fails as a whole stops at MUST; what comes back as "error: " is a failure of
    // the query alone.
    const backend::DataResponse response = MUST(Ask({std::move(model)})).Responses.at("A");
    if (response.Error) {
      return "error: " + std::string(response.Error->Text());
    }
    return text::Join(*response.Frames, "", [](const auto& frame) { return data::testkit::FrameText(*frame); });
  }

  /// By the last part of the path. Connections for any other are refused.
  std::map<std::string, Reply, std::less<>> Replies;
  Error NoReply = errors::New("connection refused");
  bool TakesPosts = true;
  std::vector<std::string> Requests;  ///< "POST /path?query body".
  std::vector<http::Header> Headers;
  tracing::testkit::RecordingTracer tracer;

  const http::Sender server = http::RoundTripperFunc([this](http::Request request) -> Result<http::Response> {
    const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    // Recorded before the reply is chosen, so refused and failed requests count too.
    Requests.push_back(text::Format("%s %s %s", request.Method, request.URL.RequestURI(), body));
    Headers.push_back(request.Header);
    http::Response response;
    response.StatusCode = request.Method == "POST" && !TakesPosts ? 405 : 200;
    response.Body = std::make_unique<io::StringReader>("");
    if (response.StatusCode != 405) {
      const auto reply = Replies.find(text::CutLast(request.URL.Path, "/").After);
      if (reply == Replies.end()) {
        return NoReply;
      }
      response.StatusCode = reply->second.Status;
      response.Body = std::make_unique<ReplyBody>(reply->second.Body, reply->second.Failure);
    }
    return response;
  });
};

TEST_F(PrometheusBuffered, ResultsBecomeNamedFrames) {
  const std::string executed = R"(,"executedQueryString":"Expr: up\nStep: 15s"})";
  const std::string vector = R"({"type":"timeseries-many","custom":{"resultType":"vector"})" + executed;
  const std::string matrix = R"({"type":"timeseries-many","custom":{"resultType":"matrix"})" + executed;
  const std::string scalar = R"({"type":"timeseries-many","custom":{"resultType":"scalar"})" + executed;
  Replies = {{"query", {Vector}}, {"query_range", {Matrix}}};
  // The instant frame comes first although it is asked for second. A series without labels is
  // named by the expression, "up".
  EXPECT_EQ(Answer(R"({"expr":"up","range":true,"instant":true})"), R"("up{a=\"1\"}" "" )" + vector + R"(
"Time" []time.Time null null: 1970-01-01T00:00:01.001Z
"Value" []float64 {"__name__":"up","a":"1"} {"displayNameFromDS":"up{a=\"1\"}"}: 1
"{a=\"1\"}" "" )" + matrix + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:00.001Z 1970-01-01T00:00:15Z 1970-01-01T00:00:30Z
"Value" []float64 {"a":"1"} {"displayNameFromDS":"{a=\"1\"}"}: 1 NaN 3
"up" "" )" + matrix + R"(
"Time" []time.Time null {"interval":15000}: 1970-01-01T00:00:15Z
"Value" []float64 {} {"displayNameFromDS":"up"}: -Inf
)");

  // With "__auto" no name is given here, which leaves an empty config on the vector's value field
  // and none on the matrix's.
  const std::string_view unnamed = R"({"expr":"up","legendFormat":"__auto","instant":true,"range":true})";
  EXPECT_THAT(Answer(std::string(unnamed)), AllOf(HasSubstr(R"("Value" []float64 {"__name__":"up","a":"1"} {}: 1)"),
                                                  HasSubstr(R"("Value" []float64 {"a":"1"} null: 1 NaN 3)")));

  // Here the result precedes its type, so it has to be kept and decoded afterwards.
  Replies["query"] = {R"({"data":{"result":[9,"1000000"],"resultType":"scalar"},"status":"success"})"};
  EXPECT_EQ(Answer(R"({"expr":"up","instant":true})"), R"("1e+06" "" )" + scalar + R"(
"Time" []time.Time null null: 1970-01-01T00:00:09Z
"Value" []float64 null {"displayNameFromDS":"1e+06"}: 1e+06
)");

  Replies["query"] = {R"({"status":"success","warnings":["a","b"],"data":{"resultType":"scalar","result":[9,"1"]}})"};
  EXPECT_THAT(Answer(R"({"expr":"up","instant":true})"),
              HasSubstr(R"("notices":[{"severity":"warning","text":"a"},{"severity":"warning","text":"b"}])"));
}

TEST_F(PrometheusBuffered, AsksWithAFormOrElseWithTheURL) {
  Replies = {{"query", {Vector}}, {"query_range", {Matrix}}, {"query_exemplars", {R"({"status":"success"})"}}};
  const std::string model = R"({"expr":"a b","range":true,"instant":true,"exemplar":true})";
  Answer(model);
  // With a step of 15 s, the start moves from 5 to 0 and the end from 35 to 30. The instant query
  // asks for the unaligned end, 35.
  EXPECT_THAT(Requests, testing::ElementsAre("POST /api/v1/query_range?tenant=1 end=30&query=a+b&start=0&step=15",
                                             "POST /api/v1/query?tenant=1 query=a+b&time=35",
                                             "POST /api/v1/query_exemplars?tenant=1 end=30&query=a+b&start=0"));
  EXPECT_EQ(tracer.Ended().size(), 1);
  Requests.clear();
  TakesPosts = false;
  EXPECT_THAT(Answer(R"({"expr":"a b","instant":true})"), HasSubstr("timeseries"));
  // The 405 to the POST leads to a GET whose parameters join the URL's own "tenant", and whose
  // body is empty.
  EXPECT_THAT(Requests, testing::ElementsAre("POST /api/v1/query?tenant=1 query=a+b&time=35",
                                             "GET /api/v1/query?query=a+b&tenant=1&time=35 "));
}

TEST(PrometheusAPIClient, GetsAlongWithOneConnection) {
  http::testkit::TestServer server([](http::ResponseWriter& writer, http::Request& request) {
    writer.WriteHeader(request.Method == "POST" ? 405 : 200);
    writer.Write(request.Method == "POST" ? "Method Not Allowed\n" : Vector).Ignore();
  });
  // With a single connection, the GET can start only once the POST's response has been let go.
  // Otherwise it would wait until the timeout of 10 s fails the call.
  const APIClient client = MUST(CreateClient(http::NewTransport({.MaxConnsPerHost = 1}), server.URL()));
  const Result<buffered::Answer> answer =
      client.Query(Context().WithTimeout(10s), prometheus::client::InstantCall({.Expr = "up"}));
  EXPECT_EQ(MUST(answer).Result.size(), 1);
}

TEST_F(PrometheusBuffered, AlertsAreMarkedAndGetNoExemplars) {
  Replies = {{"query_range", {Matrix}}, {"query_exemplars", {R"({"status":"success","data":[]})"}}};
  // Gives the FromAlert header of each request sent, so the number of brackets is also the number
  // of requests.
  const auto marks = [&](std::string_view fromAlert) {
    Headers.clear();
    MUST(Ask({R"({"expr":"up","exemplar":true})"}, {{"FromAlert", std::string(fromAlert)}, {"X-Other", "1"}}));
    EXPECT_FALSE(Headers.front().Has("X-Other"));
    return text::Join(Headers, " ",
                      [](const http::Header& header) { return "<" + std::string(header.Get("FromAlert")) + ">"; });
  };
  // Only the exact text "true" marks an alert here. Then the exemplar query is left out and one
  // request remains; "True" counts as no alert, and gives two unmarked ones.
  EXPECT_EQ(marks("true"), "<true>");
  EXPECT_EQ(marks("True"), "<> <>");
}

TEST_F(PrometheusBuffered, AFailedRequestFailsItsQuery) {
  // The cases cover refusals at 400 and at 200, error pages, and JSON that is broken, cut off or
  // of the wrong shape. `Error` is only the beginning of the expected text, since the decoder's
  // own wording may follow.
  const struct {
    Reply Answer;
    std::string Error;
  } cases[] = {
      {{std::string(Refusal), 400}, "bad_data: no: details: "},
      {{std::string(Refusal)}, "bad_data: no: details: "},
      {{"<html>", 404}, "client_error: client error: 404: details: <html>"},
      {{R"({"status":"success"})", 503}, R"(server_error: server error: 503: details: {"status":"success"})"},
      {{"<html>"}, "bad_response: "},
      {{""}, "bad_response: "},
      {{Matrix.substr(0, Matrix.size() - 3)}, "bad_response: "},
      {{Matrix.substr(0, 100), 200, io::ErrUnexpectedEOF}, "bad_response: "},
      {{Matrix.substr(0, 100), 200, ErrDeadlineExceeded}, "bad_response: context deadline exceeded"},
      {{Matrix + "]"}, "bad_response: "},
      {{Success("matrix", R"([{"values":[[1,"x"]]}])")}, "bad_response: "},
      {{Success("matrix", R"([{"values":[[1]]}])")}, "bad_response: "},
      {{Success("streams", "[]")}, "bad_response: unknown result type \"streams\""},
      {{R"({"status":"success","data":{"result":[[1]],"resultType":"vector"}})"}, "bad_response: "},
  };
  const testkit::LogCapture capture;
  for (const auto& [reply, error] : cases) {
    Replies = {{"query_range", reply}, {"query", {Vector}}};
    // "A" fails at its range query, while "B" sends only an instant query and must still get its
    // frame.
    const backend::QueryDataResponse response = MUST(Ask({R"({"range":true,"instant":true})", R"({"instant":true})"}));
    const backend::DataResponse& failed = response.Responses.at("A");
    EXPECT_THAT(std::string(failed.Error.value().Text()), testing::StartsWith(error)) << reply.Body;
    EXPECT_NE(failed.Error->As<APIError>(), nullptr);
    EXPECT_FALSE(failed.Frames);
    EXPECT_EQ(response.Responses.at("B").Frames->size(), 1);
  }
  EXPECT_EQ(capture.Find("Range query failed").size(), std::size(cases));
  // The instant query of "A" was not sent.
  EXPECT_EQ(Requests.size(), 2 * std::size(cases));

  Replies.clear();
  EXPECT_THAT(Answer(R"({"instant":true})"), testing::EndsWith("connection refused"));
  EXPECT_EQ(capture.Find("Instant query failed").size(), 1);
  // A cancelled call is reported but not logged, whether it breaks off before the response or in
  // the middle of the body. The count of log entries therefore stays at 1.
  NoReply = ErrCanceled;
  EXPECT_THAT(Answer(R"({"instant":true})"), testing::EndsWith("context canceled"));
  Replies = {{"query", {Vector.substr(0, 100), 200, ErrCanceled}}};
  EXPECT_EQ(Answer(R"({"instant":true})"), "error: context canceled");
  EXPECT_EQ(capture.Find("Instant query failed").size(), 1);
}

TEST_F(PrometheusBuffered, WhatCannotBeReadOrShownFailsTheRequest) {
  Replies = {{"query", {Success("string", R"([1,"text"])")}}};
  const std::string good = R"({"expr":"\"text\"","instant":true})";
  EXPECT_FAILS(Ask({good}), R"(unexpected result type: string "text" query: "text")");
  // A success without data leaves the result type empty, which the message shows as "none".
  Replies = {{"query", {R"({"status":"success"})"}}};
  EXPECT_FAILS(Ask({good}), R"(unexpected result type: none query: "text")");
  // The good query stands before the bad one, so an empty `Requests` proves that nothing is sent
  // until all are parsed.
  Requests.clear();
  EXPECT_FAILS(Ask({good, R"({"expr":1})"}),
               testing::StartsWith("error parsing time series query: error unmarshaling query model: "));
  EXPECT_FAILS(Ask({good, R"({"interval":"x"})"}),
               testing::StartsWith("error parsing time series query: error calculating interval: "));
  EXPECT_TRUE(Requests.empty());
}

TEST_F(PrometheusBuffered, ExemplarsAreAnExtra) {
  const std::string model = R"({"expr":"up","exemplar":true})";
  // The values 10, 9, 2, 10 and 9 have the mean 8; their squared distances add up to 46, and the
  // root of 46 / 4 is 3.4. The 9 at 16 s is left out of the frame, and the other four come in
  // order of time. The exemplar's own "a" wins over the label of its series, and a label that an
  // exemplar lacks is an empty text.
  Replies = {{"query_range", {Matrix}}, {"query_exemplars", {R"({"status":"success","data":[
    {"exemplars":[{"labels":{"id":"x","a":"own"},"value":"10","timestamp":20.5},
                  {"labels":{},"value":"9","timestamp":16},
                  {"labels":{"id":"y"},"value":"2","timestamp":16}],"seriesLabels":{"a":"1"}},
    {"seriesLabels":{"b":"2"},"exemplars":[{"labels":{"id":"z"},"value":"10","timestamp":17},
                                           {"labels":{},"value":"9","timestamp":0}]}]})"}}};
  // The deviation is 3.4.
  EXPECT_THAT(Answer(model),
              testing::EndsWith(
                  R"("exemplar" "" {"custom":{"resultType":"exemplar"},"executedQueryString":"Expr: up\nStep: 15s"}
"Time" []time.Time null null: 1970-01-01T00:00:00Z 1970-01-01T00:00:16Z 1970-01-01T00:00:17Z 1970-01-01T00:00:20.5Z
"Value" []float64 null null: 9 2 10 10
"a" []string null null:  1  own
"b" []string null null: 2  2 
"id" []string null null:  y z x
)"));
  // Without exemplars there is still a frame, with two columns and no rows.
  Replies["query_exemplars"] = {R"({"status":"success","data":[]})"};
  EXPECT_THAT(Answer(model),
              testing::EndsWith("\n\"Time\" []time.Time null null: \n\"Value\" []float64 null null: \n"));

  const testkit::LogCapture capture;
  Replies["query_exemplars"] = {std::string(Refusal), 400};
  EXPECT_THAT(Answer(model), AllOf(HasSubstr("\"up\""), Not(HasSubstr("exemplar"))));
  EXPECT_EQ(capture.Find("Exemplar query failed").size(), 1);
}

}  // namespace
}  // namespace lumeris::buffered
