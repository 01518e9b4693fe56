/*
 * Checks the metrics through the text that a registry exposes and through what a histogram has
 * counted. One test fills some metrics and looks for their lines, another follows organisations'
 * registries from creation to removal, and the last two serve instrumented routes in a test
 * application and turn paths into labels.
 */
#include "pkg/services/ngalert/metrics/metrics.h"

#include "base/prom/exposition.h"
#include "base/testkit/expect.h"
#include "pkg/services/ngalert/metrics/instrument.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::ngalert::metrics {
namespace {

using testing::HasSubstr;

TEST(NGAlert, RegistersItsMetricsUnderOnePrefix) {
  prom::Registry registry;
  NGAlert metrics(registry);
  metrics.State.AlertState.With({"alerting"}).Set(3);
  // 75 lies between the bounds 50 and 100. Buckets are cumulative, so the one for 50 has to show 0
  // and the one for 100 has to show 1.
  metrics.Scheduler.EvalDuration.With({"1"}).Observe(75);
  metrics.Scheduler.EvaluationMissed.With({"1", "CPU"}).Inc();
  metrics.API.RequestDuration.With({"GET", "root", "200", "zephrin"}).Observe(1);
  const std::string exposed = prom::Expose(registry.Gather());
  // The periodic duration, the ticker's interval and the discovered configurations are not touched
  // above, so these lines also check that they are exposed at zero from the start.
  for (const char* line : {
           "zephrin_alerting_alerts{state=\"alerting\"} 3\n",
           "zephrin_alerting_rule_evaluation_duration_seconds_bucket{org=\"1\",le=\"50\"} 0\n",
           "zephrin_alerting_rule_evaluation_duration_seconds_bucket{org=\"1\",le=\"100\"} 1\n",
           "zephrin_alerting_schedule_periodic_duration_seconds_bucket{le=\"10\"} 0\n",
           "zephrin_alerting_schedule_rule_evaluations_missed_total{name=\"CPU\",org=\"1\"} 1\n",
           "zephrin_alerting_ticker_interval_seconds 0\n",
           "zephrin_alerting_discovered_configurations 0\n",
           "zephrin_alerting_request_duration_seconds_count{backend=\"zephrin\",method=\"GET\",route=\"root\","
           "status_code=\"200\"} 1\n",
       }) {
    EXPECT_THAT(exposed, HasSubstr(line));
  }
}

TEST(OrgRegistries, KeepOneForEachOrganisation) {
  OrgRegistries registries;
  // Holding the pointer keeps the removed registry alive, so the one made later can't get the same
  // address and pass for it in the last comparison.
  const auto first = registries.GetOrCreateOrgRegistry(1);
  EXPECT_EQ(registries.GetOrCreateOrgRegistry(1), first);
  EXPECT_NE(registries.GetOrCreateOrgRegistry(2), first);
  registries.RemoveOrgRegistry(1);
  EXPECT_NE(registries.GetOrCreateOrgRegistry(1), first);
}

TEST(Instrument, MeasuresAnswersByRouteStatusAndBackEnd) {
  prom::Registry registry;
  // Declared before the application, and so destroyed after it, since the handlers hold a
  // reference to it.
  API metrics(registry);
  web::testkit::App app;
  app.Use(web::testkit::WithReqContext());
  for (const char* path : {"/rules", "/rules/:DatasourceUID"}) {
    const auto answer = [](lumeris::models::ReqContext&) { return response::JSON(202, "{}"); };
    app.Get(path, {Instrument("GET", path, answer, metrics)});
  }
  EXPECT_EQ(app.Serve("GET", "/rules").Body, "{}");
  app.Serve("GET", "/rules/zephrin");
  app.Serve("GET", "/rules/prom");
  const auto count = [&](std::string_view route, std::string_view backend) {
    return metrics.RequestDuration.With({"GET", route, "202", backend}).Read().Count;
  };
  // One request for each series: "/rules" names no data source, "zephrin" counts as own and "prom"
  // as proxied.
  EXPECT_EQ(count("rules", "zephrin"), 1);
  EXPECT_EQ(count("rules_datasourceuid", "zephrin"), 1);
  EXPECT_EQ(count("rules_datasourceuid", "proxy"), 1);
}

TEST(Instrument, NamesRoutesByTheirPaths) {
  const std::pair<std::string_view, std::string_view> names[] = {
      {"", "root"},
      {"/", "root"},
      {"/api/v1/rules/{Namespace}", "api_v1_rules_namespace"},
      {"/api/alertmanager/{DatasourceID}/api/v2/silences", "api_alertmanager_datasourceid_api_v2_silences"},
  };
  for (const auto& [path, name] : names) {
    EXPECT_EQ(MakeLabelValue(path), name);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::metrics
