/*
 * Runs the service against real tables, with its own clock, metrics registry and usage statistics.
 * The test makes the first count fail by renaming a table, lets the second succeed by moving the
 * clock, and finally asks for the figures through the function that the service registered.
 */
#include "pkg/services/serviceaccounts/manager/service.h"

#include "base/prom/registry.h"
#include "base/tasks/group.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::serviceaccounts::manager {
namespace {

// Keeps the function registered last and calls it for each report, which lets a test trigger the
// usage callback directly. A report before any registration has no function to call.
class OneFunction final : public usagestats::Service {
 public:
  usagestats::Report GetUsageReport(const Context& ctx) override { return {.Metrics = MUST(function(ctx))}; }
  void RegisterMetricsFunc(usagestats::MetricsFunc registered) override { function = std::move(registered); }
  void RegisterSendReportCallback(usagestats::SendReportCallbackFunc) override {}
  bool ShouldBeReported(const Context&, std::string_view) const override { return false; }

 private:
  usagestats::MetricsFunc function;
};

/// A service beside the console's own, which is not started, with a clock and gauges that nobody else uses.
class ServiceAccountsServiceTest : public testkit::ConsoleTest {
 protected:
  double Gauge(std::string_view name) const {
    const std::vector<prom::Family> families = metrics.Gather();
    const auto family = std::ranges::find(families, name, &prom::Family::Name);
    // -1 stands for a gauge that was never registered, so that it can't pass for one that reads 0.
    return family != families.end() ? family->Series.at(0).Value : -1;
  }

  void RenameTable(std::string_view from, std::string_view to) {
    MUST(graph.SQLStore->NewSession(ctx).Exec(text::Format("ALTER TABLE %s RENAME TO %s", from, to)));
  }

  wiring::Graph& graph = console.Services();
  testkit::ManualClock clock;
  prom::Registry metrics;
  routing::RouteRegister routes;
  OneFunction usageStats;
  // Declared after the clock, registry, routes and statistics that it refers to, so it is built
  // after them and destroyed before them.
  ServiceAccountsService service{{.Cfg = *graph.Cfg,
                                  .Clock = clock,
                                  .Metrics = metrics,
                                  .AccessControl = *graph.AccessControl,
                                  .AccessService = *graph.AccessService,
                                  .RouteRegister = routes,
                                  .UsageStats = usageStats,
                                  .Store = *graph.ServiceAccountStore,
                                  .Permissions = *graph.ServiceAccountPermissions}};
};
ON_ALL_DATABASES(ServiceAccountsServiceTest);

TEST_P(ServiceAccountsServiceTest, CountsAllOrganisationsAndOutlastsAFailure) {
  // Sets up what is to be counted: one disabled account in another organisation and one in the
  // main one make 2 accounts. One token makes 1, since the plain key belongs to no account.
  const int64_t otherOrg = console.NewOrg("Other");
  const int64_t asleep = MUST(service.CreateServiceAccount(ctx, otherOrg, {.Name = "asleep", .IsDisabled = true})).Id;
  testkit::NewToken(console, asleep, "token", 0, otherOrg);
  testkit::NewServiceAccount(console, "bot");
  testkit::NewPlainKey(console, "plain");

  const testkit::LogCapture log;
  // Without this table the count fails, which stands in for a database error.
  RenameTable("api_key", "away");
  tasks::Group running;
  running.Start([&](const Context& ctx) { return service.Run(ctx); });
  // `Run` creates its timer only after the first count, so the warning is already logged when this
  // returns.
  clock.AwaitTimers(1);
  EXPECT_EQ(log.Find("Failed to get usage metrics").size(), 1);
  EXPECT_EQ(Gauge("zephrin_stat_total_service_accounts"), 0);

  RenameTable("away", "api_key");
  // Exactly one counting interval, so one tick comes due.
  clock.Advance(30min);
  // The count runs in the task group, so its result has to be awaited. The account gauge is set
  // last, which is why the token gauge can be checked right after without waiting.
  EXPECT_SOON(Gauge("zephrin_stat_total_service_accounts"), 2);
  EXPECT_EQ(Gauge("zephrin_stat_total_service_account_tokens"), 1);
  running.Cancel();
  EXPECT_FAILS(running.Wait(), "context error in service account background service: context canceled");

  // `Run` has ended by now. The report makes a fresh count of its own through the registered
  // function.
  EXPECT_EQ(MUST(json::Marshal(usageStats.GetUsageReport(ctx).Metrics)),
            R"({"stats.serviceaccounts.count":2,"stats.serviceaccounts.tokens.count":1})");
}

}  // namespace
}  // namespace lumeris::serviceaccounts::manager
