#include "pkg/middleware/recovery.h"

#include "base/errors/guard.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/renderer.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using web::testkit::Recorder;
using web::testkit::ServeThrough;
using web::testkit::WithReqContext;

void Explode(web::Context& /*context*/) {
  throw std::runtime_error("boom");
}

class RecoveryTest : public testing::Test {
 protected:
  web::Middleware Views(std::string_view errorPage) {
    views.Write("error.html", errorPage);
    return web::Renderer(views.Path(), "[[", "]]");
  }

  setting::Cfg cfg = testkit::LoadCfg();
  testkit::TempFolder views;
  testkit::LogCapture log;
};

TEST_F(RecoveryTest, LogsTheStackAndTellsAnApiClientNothing) {
  const Recorder answer = ServeThrough({Recovery(cfg), WithReqContext(), Explode}, "/api/x");
  EXPECT_EQ(answer.Status, 500);
  EXPECT_EQ(
      answer.Body,
      R"({"error":"Server Error","message":"Internal Server Error - Check the Ardentix lumeris Tessaly server logs for the detailed error message."})"
      "\n");

  const auto record = log.Find("Request error").at(0);
  EXPECT_EQ(record.at("logger"), "context");
  EXPECT_EQ(record.at("error"), "boom");
  EXPECT_THAT(
      record.at("stack"),
      ContainsRegex("^pkg/middleware/recovery_test.cpp:[0-9]+ \\(0x[0-9a-f]+\\)\n\t[^\n]*Explode: throw std::"));
}

TEST_F(RecoveryTest, TellsADeveloperEverything) {
  EXPECT_THAT(ServeThrough({Recovery(cfg), WithReqContext(), Explode}, "/api/x", {}, setting::Dev).Body,
              HasSubstr(R"("error": "boom - pkg/middleware/recovery_test.cpp:)"));
}

TEST_F(RecoveryTest, RendersThePageBeforeTheCallerIsKnown) {
  const Recorder answer =
      ServeThrough({Recovery(cfg), Views("[[.AppTitle]] [[.Theme]] [[.Title]][[.ErrorMsg]]"), Explode}, "/api/x");
  EXPECT_EQ(answer.Status, 500);
  EXPECT_EQ(answer.Body, "Lumeris dark Server Error");
  EXPECT_EQ(log.Find("Request error").at(0).at("logger"), "recovery");
}

TEST_F(RecoveryTest, FallsBackToPlainText) {
  for (const web::Handlers& links : {web::Handlers{Recovery(cfg), Explode},
                                     web::Handlers{Recovery(cfg), Views(R"(half [[template "missing"]])"), Explode}}) {
    const Recorder answer = ServeThrough(links, "/page");
    EXPECT_EQ(answer.Status, 500);
    EXPECT_EQ(answer.Body, "Internal Server Error\n");
  }
}

TEST_F(RecoveryTest, OnlyLogsOnceTheAnswerHasBegun) {
  const auto failsLate = [](web::Context& context) {
    MUST(context.Resp().Write("begun"));
    Explode(context);
  };
  EXPECT_EQ(ServeThrough({Recovery(cfg), failsLate}, "/").Body, "begun");
  EXPECT_EQ(log.Find("Request error").size(), 1U);
}

TEST_F(RecoveryTest, LogsTheAbortSignalWithoutAStackAndHandsItToTheServer) {
  const auto aborts = [](web::Context&) { errors::Fail("copying: %w", http::ErrAbortHandler); };
  EXPECT_FAILS(errors::Guard([&] { ServeThrough({Recovery(cfg), aborts}, "/"); }), http::ErrAbortHandler);
  EXPECT_THAT(
      log.Lines(),
      testing::ElementsAre(R"(logger=recovery level=error msg="Request error" error="copying: http: abort Handler")"));
}

}  // namespace
}  // namespace lumeris::middleware
