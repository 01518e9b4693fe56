// Tracing, metrics and logging together, as the server installs them.

#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/middleware/logger.h"
#include "pkg/middleware/request_metrics.h"
#include "pkg/middleware/request_tracing.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tracing::testkit::RecordingTracer;

class Observation : public testing::Test {
 protected:
  Observation() {
    app.UseMiddleware(RequestTracing(tracer));
    app.UseMiddleware(RequestMetrics(features, registry, catalogue, clock));
    app.UseMiddleware(Logger(cfg, clock));
    app.Use(web::testkit::WithReqContext());

    const auto answers = [this](models::ReqContext& context) {
      clock.Advance(1500us);
      log::IncDBCallCounter(context.Ctx());
      context.TimeRequest(timer);
      context.JSON(static_cast<int>(context.QueryInt("status")), std::string("body"));
    };
    routing::RouteRegister routes = routing::ProvideRegister();
    routes.Get("/api/things/:id", answers);
    routes.Get("/api/datasources/proxy/*", answers);
    routes.Register(app);
    app.Get("/unnamed", {answers});
    app.Get("/failing", {[](web::Context&) { errors::Fail("boom"); }});
  }

  std::string Scrape() const { return prom::Expose(registry.Gather(), prom::Format::OpenMetrics); }

  setting::Cfg cfg = testkit::LoadCfg();
  testkit::Toggles features{featuremgmt::FlagLogRequestsInstrumentedAsUnknown};
  testkit::ManualClock clock;
  RecordingTracer tracer;
  prom::Registry registry;
  metrics::Catalogue catalogue{registry};
  prom::Summary timer{{}};
  testkit::LogCapture log;
  web::testkit::App app;
};

TEST_F(Observation, LogsOneRecordWithoutTheReferersToken) {
  cfg.IsFeatureToggleEnabled = [](std::string_view name) { return name == featuremgmt::FlagDatabaseMetrics; };
  app.Serve("GET", "/api/things/1?status=503", {{"Referer", "http://h/d?z=1&auth_token=secret&a=2"}});
  EXPECT_THAT(
      log.Lines(),
      ElementsAre(R"(logger=context level=error msg="Request Completed" method=GET path=/api/things/1 status=503 )"
                  R"(remote_addr=192.0.2.1 time_ms=1 duration=1.5ms size=7 referer="http://h/d?a=2&z=1" )"
                  "db_call_count=1 handler=/api/things/:id"));
  EXPECT_EQ(timer.Read().Sum, 1);
}

TEST_F(Observation, NoRecordShowsAKey) {
  app.Get("/invite/:code", {[](web::Context& context) { context.Resp().WriteHeader(http::StatusUnauthorized); }});
  app.Serve("GET", "/invite/abcdefghijABCDEFGHIJ", {{"Referer", "http://h/invite/abcdefghijABCDEFGHIJ"}});
  for (const char* message : {"Request Completed", "request instrumented as unknown"}) {
    EXPECT_EQ(log.Find(message).at(0).at("path"), "/invite/abcd...");
  }
  EXPECT_EQ(log.Find("Request Completed").at(0).at("referer"), "http://h/invite/abcd...");
}

TEST(WithoutSecrets, LeavesNothingThatLetsAReaderIn) {
  const std::string key = "abcdefghijABCDEFGHIJ0123456789";
  const std::string_view cases[][2] = {
      {"/invite/KEY", "/invite/abcd..."},
      {"/console/dashboard/snapshot/KEY?a=x%20y", "/console/dashboard/snapshot/abcd...?a=x%20y"},
      {"/api/org/invites/KEY/revoke", "/api/org/invites/abcd.../revoke"},
      {"/api/snapshots-delete/KEY", "/api/snapshots-delete/abcd..."},
      {"/api/snapshots/0f8fad5b-d9cb-469f-a165-70867728950e", "/api/snapshots/0f8f..."},
      {"/api/public/dashboards/KEY/panels/1/query", "/api/public/dashboards/abcd.../panels/1/query"},
      {"public-dashboards/KEY?orgId=1", "public-dashboards/abcd...?orgId=1"},
      {"/dashboard/snapshot/sales of 2024, by town", "/dashboard/snapshot/sale..."},
      {"http://h/user/password/reset?code=KEY", "http://h/user/password/reset"},
      {"/signup/?email=ann&code=KEY", "/signup/?email=ann"},
      {"/d/cpu?code=KEY&auth_token=KEY&to=now&code=KEY&from=now-1h", "/d/cpu?to=now&from=now-1h"},
      // As mail programs and redirects write them.
      {"/signup/?email=ann&amp;code=KEY", "/signup/?email=ann"},
      {"/user/password/reset?c%6Fde%3DKEY", "/user/password/reset?c..."},
      {"/login?redirect=%2Finvite%2FKEY", "/login?redirect=..."},
      // What people search the log for.
      {"/api/user/invite/complete", "/api/user/invite/complete"},
      {"/api/dashboards/uid/KEY", "/api/dashboards/uid/abcdefghijABCDEFGHIJ0123456789"},
      {"/d/cpu?var-code=7&postcode=8&x=a%20%3D%20b&", "/d/cpu?var-code=7&postcode=8&x=a%20%3D%20b&"},
  };
  for (const auto& [address, shown] : cases) {
    EXPECT_EQ(WithoutSecrets(text::ReplaceAll(address, "KEY", key)), shown);
  }
}

TEST_F(Observation, LogsRoutineAnswersOnlyOnRequest) {
  app.Serve("GET", "/api/things/1?status=200");
  app.Serve("GET", "/api/things/1?status=304");
  EXPECT_THAT(log.Lines(), IsEmpty());

  cfg.RouterLogging = true;
  app.Serve("GET", "/api/things/1?status=200", {{"Referer", "forged line"}});
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("Received invalid referer"), HasSubstr("level=info")));
  EXPECT_EQ(log.Find("Request Completed").at(0).at("referer"), "");
}

TEST_F(Observation, MeasuresByRouteStatusAndMethod) {
  for (const char* target : {"/api/things/1?status=403", "/api/datasources/proxy/3?status=404", "/unnamed?status=200",
                             "/public/app.js", "/missing", "/failing"}) {
    app.Serve("GET", target);
  }
  app.Serve("INVENTED", "/missing");

  const std::string scraped = Scrape();
  for (const char* labels : {R"(handler="/api/things/:id",method="GET",status_code="403")",
                             R"(handler="unknown",method="GET",status_code="200")",
                             R"(handler="public-assets",method="GET",status_code="404")",
                             R"(handler="notfound",method="GET",status_code="404")",
                             R"(handler="notfound",method="unknown",status_code="404")"}) {
    EXPECT_THAT(scraped, HasSubstr(text::Format("zephrin_http_request_duration_seconds_count{%s} 1", labels)));
  }
  EXPECT_THAT(scraped, HasSubstr("# {traceID=\"" + tracer.Ended().at(0).TraceID));
  EXPECT_THAT(scraped, HasSubstr("\nzephrin_http_request_in_flight 0"));
  EXPECT_EQ(catalogue.ApiResponseStatus.With({"unknown"}).Value(), 1);
  EXPECT_EQ(catalogue.ProxyResponseStatus.With({"404"}).Value(), 1);
  EXPECT_EQ(catalogue.PageResponseStatus.With({"200"}).Value(), 1);
  EXPECT_EQ(catalogue.PageResponseStatus.With({"404"}).Value(), 3);
  EXPECT_EQ(log.Find("request instrumented as unknown").at(0).at("path"), "/unnamed");
}

TEST_F(Observation, TracesNamedRoutesOnly) {
  app.Serve("GET", "/public/app.js");
  app.Serve("GET", "/unnamed?status=200");
  app.Serve("GET", "/api/things/1?status=404&auth_token=secret&code=secret",
            {{RecordingTracer::TraceHeader, "remote"}});

  ASSERT_EQ(tracer.Ended().size(), 1U);
  const auto span = tracer.Ended().front();
  EXPECT_EQ(span.Name, "HTTP GET /api/things/:id");
  EXPECT_EQ(span.TraceID, "remote");
  EXPECT_EQ(span.Attributes,
            (std::map<std::string, tracing::AttributeValue>{
                {"http.method", "GET"}, {"http.status_code", 404}, {"http.url", "/api/things/1?status=404"}}));
  EXPECT_EQ(span.StatusDescription, "error with HTTP status code 404");
}

}  // namespace
}  // namespace lumeris::middleware
