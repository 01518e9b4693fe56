/*
 * Serves each kind of answer through a chain of handlers and checks what reaches the caller and
 * what is logged. A helper plays the middleware, with a fixed trace ID, a header set earlier and a
 * connection that can be broken off, and puts another handler behind the answer to show whether
 * the request was passed on. Whether error texts appear in a body depends on the process settings,
 * so the tests that compare such bodies set the environment first.
 */
#include "pkg/api/response/response.h"

#include <cmath>

#include "base/sql/mysql/mysql.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/sqlstore/text_too_long.h"
#include "pkg/setting/process.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/util/errutil/errutil.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::response {
namespace {

using web::testkit::Recorder;

// The kind, not found, decides both the status 404 and the debug level of the log record.
// "private" in the errors made from it must not show up in a public body.
constexpr auto ErrNoSuchThing =
    errutil::NewBase(errutil::StatusNotFound, "thing.not-found", errutil::WithPublicMessage("No such thing"));

Recorder Written(const Response& response, bool callerHasLeft = false) {
  // Declared outside the handler, so that the connection's context lasts until the whole chain has
  // run.
  CancelScope connection;
  const auto prepares = [&](web::Context& context) {
    connection = context.Ctx().WithCancel();
    // The trace is marked as not sampled, so finding "abc" in a body also proves that unsampled
    // traces are reported.
    context.Req().Context = tracing::WithTraceID(connection, "abc", /*isSampled=*/false);
    context.Resp().Header().Set("X-Earlier", "middleware");
    // Cancelled before the later handlers run, so the context has already ended when the answer is
    // written.
    if (callerHasLeft) {
      connection.Cancel();
    }
  };
  return web::testkit::ServeThrough(
      {prepares, web::testkit::WithReqContext(), [&response](models::ReqContext&) { return response; },
       web::testkit::Says("next handler")},
      "/api/thing");
}

TEST(Response, WritesStatusContentTypeAndBody) {
  const testkit::ScopedProcessSettings settings;
  // Outside production the bodies would also contain the text of the error.
  settings->Env = setting::Prod;
  const std::string json = "application/json";
  const lumeris::Error plain = errors::New("private");
  const lumeris::Error structured = errors::Format("wrapped: %w", ErrNoSuchThing.Errorf("private"));
  // The same database error is used twice: as it is, like one from a data source, and explained as
  // a text too long for the console's own database. Only the explained one may turn a 500 into a
  // 400.
  const lumeris::Error ofDataSource =
      errors::Of(sql::mysql::ServerError{1406, "Data too long for column 'n' at row 1"});
  const lumeris::Error tooLong = errors::Format("saving: %w", sqlstore::ExplainLongText(ofDataSource));
  const std::string publicBody =
      R"({"message":"No such thing","messageId":"thing.not-found","statusCode":404,"traceID":"abc"})";

  // The empty response writes nothing, so the next handler's 200 and body show up. A string given
  // to `JSON` counts as finished JSON and isn't quoted, while "<" inside a list is escaped. NAN
  // has no form in JSON, which makes the 500. An empty message is filled in from the status for
  // 404, but leaves the body {} for 403.
  const std::tuple<Response, int, std::string, std::string> cases[] = {
      {Response(), 200, "", "next handler"},
      {Respond(201, "<text>"), 201, "", "<text>"},
      {Empty(200), 200, "", "null"},
      {JSON(200, std::vector<std::string>{"<"}), 200, json, R"(["\u003c"])"},
      {JSON(200, std::string("{\"raw\": 1}")), 200, json, R"({"raw": 1})"},
      {JSON(200, NAN), 500, json, R"({"message":"body json marshal","traceID":"abc"})"},
      {JSONStreaming(202, std::vector{1, 2}), 202, json, "[1,2]\n"},
      {Success("Done"), 200, json, R"({"message":"Done"})"},
      {Error(403, ""), 403, json, "{}"},
      {Error(404, ""), 404, json, R"({"message":"Not Found"})"},
      {Err(plain), 500, json, R"({"message":"Internal Server Error","traceID":"abc"})"},
      {Err(structured), 404, json, publicBody},
      {ErrOrFallback(400, "Bad", structured), 404, json, publicBody},
      {ErrOrFallback(400, "Bad", plain), 400, json, R"({"message":"Bad","traceID":"abc"})"},
      {Error(500, "Failed", tooLong), 400, json, R"({"message":"n too long","traceID":"abc"})"},
      {Error(502, "Failed", tooLong), 502, json, R"({"message":"Failed","traceID":"abc"})"},
      {Error(500, "Failed", ofDataSource), 500, json, R"({"message":"Failed","traceID":"abc"})"},
  };
  for (const auto& [response, status, contentType, body] : cases) {
    const Recorder answer = Written(response);
    EXPECT_EQ(answer.Status, status) << body;
    EXPECT_EQ(answer.Sent.Get("Content-Type"), contentType) << body;
    EXPECT_EQ(answer.Body, body);
  }
}

TEST(Response, ShowsErrorsOutsideProduction) {
  const testkit::ScopedProcessSettings settings;
  settings->Env = setting::Dev;
  EXPECT_EQ(Error(400, "Bad", errors::New("why")).Body(), R"({"error":"why","message":"Bad"})");
  // The pattern leaves the type name open, since its spelling isn't fixed.
  EXPECT_THAT(std::string(Err(errors::New("why")).Body()),
              testing::ContainsRegex(R"(unexpected error type \[.+\]: why)"));
}

TEST(Response, LogsItsErrorWhenWrittenAtTheLevelOfItsKind) {
  const testkit::LogCapture log;
  const lumeris::Error structured = ErrNoSuchThing.Errorf("private");
  // The same error is logged at two levels: `Err` takes the level and message of its kind, whereas
  // `Error` logs at error level with its own message. The third answer has no error, so three
  // answers make two lines.
  const Response responses[] = {Err(structured), Error(500, "Failed", structured), Error(400, "Without error")};
  // Building an answer logs nothing; an answer that is thrown away leaves no trace in the log.
  EXPECT_THAT(log.Lines(), testing::IsEmpty());

  for (const Response& response : responses) {
    Written(response);
  }
  const std::string pairs = R"( error="[thing.not-found] private" remote_addr=192.0.2.1 traceID=abc)";
  EXPECT_THAT(log.Lines(), testing::ElementsAre(R"(logger=context level=debug msg="Not found")" + pairs,
                                                "logger=context level=error msg=Failed" + pairs));
}

TEST(Response, WhatACallerBreaksOffIsNoFailure) {
  const testkit::LogCapture log;
  // It takes both a caller who has left and an error that stems from a cancellation to get the 499
  // without a record. The cancellation is wrapped here, so it has to be found in the chain. Either
  // condition alone gives a 500 and is logged, which makes the two records at the end.
  const Response cancelled = Error(500, "Failed", errors::Format("asking: %w", ErrCanceled));
  EXPECT_EQ(Written(cancelled, /*callerHasLeft=*/true).Status, 499);
  EXPECT_THAT(log.Find("Failed"), testing::IsEmpty());

  EXPECT_EQ(Written(cancelled).Status, 500);
  EXPECT_EQ(Written(Error(500, "Failed", errors::New("broken")), /*callerHasLeft=*/true).Status, 500);
  EXPECT_EQ(log.Find("Failed").size(), 2U);
}

TEST(Response, AStreamThatFailsHasSentItsStatus) {
  const testkit::LogCapture log;
  // The status 200 is sent before NAN fails to encode, so the caller gets a success with a broken
  // body, and the log is the one place that tells of the failure.
  EXPECT_EQ(Written(JSONStreaming(200, NAN)).Status, 200);
  EXPECT_EQ(log.Find("Error writing to response").size(), 1U);
}

TEST(Response, HeadersReplaceThoseOfMiddleware) {
  // The names differ in case but mean the same header, and a single value shows that it was
  // replaced and not added to.
  EXPECT_THAT(Written(Empty(200).SetHeader("x-earlier", "handler")).Sent.Values("X-Earlier"),
              testing::ElementsAre("handler"));
  // The relative location is resolved against the path of the request, so "other" seen from
  // "/api/thing" becomes "/api/other".
  const Recorder redirected = Written(Redirect("other"));
  EXPECT_EQ(redirected.Status, 302);
  EXPECT_EQ(redirected.Sent.Get("Location"), "/api/other");
}

}  // namespace
}  // namespace lumeris::response
