/*
 * Tests how the context of a request answers errors and reads a boolean parameter. Each case
 * serves a request through a short chain of handlers, where `WithReqContext` has to come before
 * the handler that takes the context, and then compares the body. The log captures are made before
 * serving, so that they see the lines of that request.
 */
#include "pkg/models/req_context.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/process.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/renderer.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::models {
namespace {

using web::testkit::ServeThrough;
using web::testkit::WithReqContext;

TEST(ReqContext, AnswersWithJSONErrors) {
  struct Case {
    std::string_view env;
    int status;
    std::string message;
    std::optional<Error> error;
    std::string body;
  };
  // Without a message, 404 and 500 give the standard text of the status, but 403 gives an empty
  // object. An error adds `traceID`, which is empty as no trace runs here. Development adds the
  // error's text and indents the JSON.
  const Case cases[] = {
      {setting::Prod, 404, "", {}, R"({"message":"Not Found"})"},
      {setting::Prod, 403, "", {}, "{}"},
      {setting::Prod, 500, "", errors::New("cause"), R"({"message":"Internal Server Error","traceID":""})"},
      {setting::Dev, 500, "Failed", errors::New("cause"),
       "{\n  \"error\": \"cause\",\n  \"message\": \"Failed\",\n  \"traceID\": \"\"\n}"},
  };
  for (const Case& test : cases) {
    const testkit::LogCapture log;
    const auto answer = ServeThrough(
        {WithReqContext(), [&](ReqContext& context) { context.JsonApiErr(test.status, test.message, test.error); }},
        "/", {}, test.env);
    EXPECT_EQ(answer.Status, test.status);
    EXPECT_EQ(answer.Body, test.body + "\n");
    // One line for an error, and none for a plain refusal.
    EXPECT_EQ(log.Lines().size(), test.error ? 1U : 0U);
  }
}

TEST(ReqContext, TheErrorPageShowsTheErrorOnlyOutsideProduction) {
  const testkit::TempFolder views;
  // The condition in the template makes an empty `ErrorMsg` visible as a missing colon. The
  // brackets must match those given to the renderer below.
  views.Write("error.html", "[[.AppTitle]] [[.Theme]] [[.Title]][[if .ErrorMsg]]: [[.ErrorMsg]][[end]]");
  for (const auto& [mode, page] :
       {std::pair{"production", "Zephrin dark Oops"}, {"development", "Zephrin dark Oops: cause"}}) {
    const setting::Cfg cfg = testkit::LoadCfg();
    const testkit::LogCapture log;
    const auto fails = [&cfg](ReqContext& context) { context.Handle(cfg, 502, "Oops", errors::New("cause")); };
    EXPECT_EQ(ServeThrough({web::Renderer(views.Path(), "[[", "]]"), WithReqContext(), fails}, "/", {}, mode).Body,
              page);
    // The cause is logged in both modes, also where the page hides it.
    EXPECT_EQ(log.Find("Oops").at(0).at("error"), "cause");
  }
}

TEST(ReqContext, ABooleanFallsBackOnlyWhenAbsentOrEmpty) {
  const auto reads = [](ReqContext& context) { context.JSON(200, context.QueryBoolWithDefault("x", true)); };
  for (const auto& [target, value] : {std::pair{"/", "true\n"}, {"/?x=", "true\n"}, {"/?x=no", "false\n"}}) {
    EXPECT_EQ(ServeThrough({WithReqContext(), reads}, target).Body, value) << target;
  }
}

}  // namespace
}  // namespace lumeris::models
