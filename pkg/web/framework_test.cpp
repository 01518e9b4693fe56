#include "pkg/web/framework.h"

#include <cmath>

#include "base/errors/guard.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/tmpl/value.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/process.h"
#include "pkg/web/renderer.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::web {
namespace {

using lumeris::testkit::LogCapture;
using testkit::App;
using testkit::Recorder;
using testkit::Says;
using testkit::ServeThrough;

/// Runs `inspect` as the handler of the request.
void Inspect(http::Request request, const std::function<void(Context&)>& inspect) {
  App app;
  app.NotFound({inspect, Says("inspected")});
  EXPECT_EQ(app.Serve(std::move(request)).Body, "inspected");
}

TEST(Chain, RunsEveryShapeInOrderUntilOneWrites) {
  std::string trail;
  App app;
  app.Get("/", {[&](http::ResponseWriter&, http::Request&) { trail += "plain "; },
                [&](http::ResponseWriter&, http::Request&, Context&) { trail += "plain+web "; },
                [&](http::ResponseWriter&, http::Request&, models::ReqContext&) { trail += "plain+req "; },
                [&](models::ReqContext&) { trail += "req "; },
                [&](Context& context) { context.Resp().WriteHeader(204); }, [&](Context&) { trail += "too late "; }});
  app.UseMiddleware([&](http::Handler next) -> http::Handler {
    return [&, next](http::ResponseWriter& writer, http::Request& request) {
      trail += "before ";
      next(writer, request);
      trail += "after";
    };
  });
  app.Use(testkit::WithReqContext());

  EXPECT_EQ(app.Serve("GET", "/").Status, 204);
  EXPECT_EQ(trail, "before plain plain+web plain+req req after");
}

TEST(Chain, StopsBehindAMiddlewareThatRefusedAndCalledOn) {
  const Middleware refuses = [](http::Handler next) -> http::Handler {
    return [next](http::ResponseWriter& writer, http::Request& request) {
      writer.WriteHeader(401);
      next(writer, request);
    };
  };
  EXPECT_EQ(ServeThrough({refuses, Says("secret")}, "/").Body, "");
}

TEST(Chain, LaterLinksWriteToTheWriterThatAMiddlewarePassesOn) {
  const Middleware shouts = [](http::Handler next) -> http::Handler {
    return [next](http::ResponseWriter&, http::Request& request) {
      Recorder inner;
      next(inner, request);
      MUST(ContextOf(request).Resp().Write(inner.Body + "!"));
    };
  };
  EXPECT_EQ(ServeThrough({shouts, [](Context&) {}, Says("hello")}, "/").Body, "hello!");
}

TEST(Chain, FailuresThatNobodyCatchesAreLoggedAndAnswered) {
  const std::pair<Handler, std::string> cases[] = {
      {[](Context&) {}, "chain did not write HTTP response"},
      {[](models::ReqContext&) {}, "no *models.ReqContext found"},
      {[](Context& context) { context.JSON(200, NAN); }, "Context.JSON: "},
      {[](Context& context) { context.HTML(200, "index", {}); }, "Context.HTML:"},
  };
  for (const auto& [handler, error] : cases) {
    const LogCapture log;
    const Recorder answer = ServeThrough({handler}, "/");
    EXPECT_EQ(answer.Status, 500);
    EXPECT_EQ(answer.Body, "Internal Server Error\n");
    EXPECT_THAT(log.Find("Request error").at(0).at("error"), testing::StartsWith(error));
  }
}

TEST(Chain, TheAbortSignalReachesTheServer) {
  EXPECT_FAILS(errors::Guard([] { ServeThrough({[](Context&) { http::Abort(); }}, "/"); }), http::ErrAbortHandler);
}

TEST(Framework, CutsThePrefixFromBothFormsOfThePath) {
  App app;
  app.SetURLPrefix("/console");
  app.Get("/:name", {[](Context& context) { MUST(context.Resp().Write(Params(context.Req())[":name"])); }});
  EXPECT_EQ(app.Serve("GET", "/console/a%2Fb").Body, "a/b");
  EXPECT_EQ(app.Serve("GET", "/%63onsole/a%2Fb").Body, "a/b");
  EXPECT_EQ(app.Serve("GET", "/consolex").Body, "x");
  EXPECT_EQ(app.Serve("GET", "/other").Body, "other");
}

TEST(RecordingWriter, RunsHooksLastFirstBeforeAnyWayOut) {
  const std::function<void(ResponseWriter&)> ways[] = {
      [](ResponseWriter& writer) { writer.WriteHeader(200); },
      [](ResponseWriter& writer) { MUST(writer.Write("x")); },
      [](ResponseWriter& writer) { writer.Flush(); },
  };
  for (const auto& send : ways) {
    Recorder target;
    RecordingWriter writer("GET", target);
    writer.Before([](ResponseWriter& self) { self.Header().Add("Hook", "first"); });
    writer.Before([](ResponseWriter& self) { self.Header().Add("Hook", "second"); });
    send(writer);
    EXPECT_EQ(writer.Status(), 200);
    EXPECT_THAT(target.Sent.Values("Hook"), testing::ElementsAre("second", "first"));
  }
}

TEST(RecordingWriter, ReplacesImpossibleStatusesAndDropsTheBodyForHead) {
  for (const auto& [given, sent] : {std::pair{42, 500}, {1000, 500}, {999, 999}}) {
    Recorder target;
    RecordingWriter writer("HEAD", target);
    writer.WriteHeader(given);
    EXPECT_OK(writer.Write("body"));
    EXPECT_EQ(target.Status, sent);
    EXPECT_EQ(target.Body, "");
    EXPECT_EQ(writer.Size(), 0);
  }
}

TEST(Context, ReadsFormsQueriesAndCookies) {
  const http::Header header{{"Content-Type", "application/x-www-form-urlencoded"}, {"Cookie", "good=a+b%21; bad=%"}};
  Inspect(http::testkit::IncomingRequest("POST", "/?a=query&t=T&y=yes&n=-12&x=12a&big=99999999999999999999", header,
                                         "a=body"),
          [](Context& context) {
            EXPECT_THAT(context.QueryStrings("a"), testing::ElementsAre("body", "query"));
            EXPECT_EQ(context.Query("absent"), "");
            EXPECT_TRUE(context.QueryBool("t"));
            EXPECT_FALSE(context.QueryBool("y"));
            EXPECT_EQ(context.QueryInt("n"), -12);
            EXPECT_EQ(context.QueryInt("x"), 0);
            EXPECT_EQ(context.QueryInt64("big"), INT64_MAX);
            EXPECT_EQ(context.GetCookie("good"), "a b!");
            EXPECT_EQ(context.GetCookie("bad"), "");
          });
  Inspect(http::testkit::IncomingRequest("PUT", "/", {{"Content-Type", "multipart/form-data; boundary=B"}},
                                         "--B\r\nContent-Disposition: form-data; name=a\r\n\r\npart\r\n--B--"),
          [](Context& context) { EXPECT_EQ(context.Query("a"), "part"); });
}

TEST(Context, FindsTheClientsAddress) {
  const std::pair<http::Header, std::string> cases[] = {
      {{}, "[::1]"},
      {{{"X-Real-IP", "2001:db8::1"}, {"X-Forwarded-For", "192.0.2.7"}}, "2001:db8::1"},
      {{{"X-Forwarded-For", " 192.0.2.7 , 10.0.0.1"}}, "192.0.2.7"},
      {{{"X-Real-IP", "nonsense"}, {"X-Forwarded-For", "192.0.2.7"}}, "[::1]"},
  };
  for (const auto& test : cases) {
    http::Request request = http::testkit::IncomingRequest("GET", "/", test.first);
    request.RemoteAddr = "[::1]:5000";
    Inspect(request, [&](Context& context) { EXPECT_EQ(context.RemoteAddr(), test.second); });
  }
}

TEST(Context, IndentsJSONOutsideProduction) {
  App app;
  app.Get("/", {[](Context& context) { context.JSON(201, json::Value::Object({{"b", "<"}, {"a", 1}})); }});
  const Recorder answer = app.Serve("GET", "/");
  EXPECT_EQ(answer.Sent.Get("Content-Type"), "application/json; charset=UTF-8");
  EXPECT_EQ(answer.Body, "{\"a\":1,\"b\":\"\\u003c\"}\n");
  setting::MutableProcess().Env = "test";
  EXPECT_EQ(app.Serve("GET", "/").Body, "{\n  \"a\": 1,\n  \"b\": \"\\u003c\"\n}\n");
}

TEST(Context, FailsHardAfterItsRequest) {
  lumeris::Context kept;
  Inspect({}, [&](Context& context) { kept = context.Ctx(); });
  EXPECT_FAILS(errors::Guard([&] { FromContext(kept)->Query("q"); }), "web.Context used outside its request");
}

TEST(Renderer, LoadsTheTreeOnceOrInDevelopmentForEachRequest) {
  const lumeris::testkit::TempFolder views;
  views.Write("page.html", R"(<p>[[template "parts/name" .]]</p>)");
  views.Write("parts/name.tmpl", "[[.Name]]");
  views.Write("ignored.HTML", "[[");
  views.Write("folder.html/ignored.htm", "[[");
  App app;
  app.UseMiddleware(Renderer(views.Path(), "[[", "]]"));
  app.Get("/", {[](Context& context) { context.HTML(200, "page", tmpl::Map{{"Name", "<b>"}}); }});

  views.Write("parts/name.tmpl", "edited");
  EXPECT_EQ(app.Serve("GET", "/").Body, "<p>&lt;b&gt;</p>");
  setting::MutableProcess().Env = setting::Dev;
  EXPECT_EQ(app.Serve("GET", "/").Body, "<p>edited</p>");

  views.Write("broken.html", "[[");
  EXPECT_EQ(app.Serve("GET", "/").Status, 500);
  EXPECT_FAILS(errors::Guard([&] { Renderer(views.Path(), "[[", "]]"); }), testing::StartsWith("Renderer: "));
}

}  // namespace
}  // namespace lumeris::web
