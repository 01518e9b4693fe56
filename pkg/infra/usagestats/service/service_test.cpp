#include "pkg/infra/usagestats/service/service.h"

#include "base/os/executable.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/kvstore/kvstoreimpl/sql.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/testkit/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::usagestats::service {
namespace {

using namespace std::chrono_literals;
using testing::SizeIs;

class UsageStatsTest : public sqlstore::testkit::StoreTest {
 protected:
  void DropTheTable() { ASSERT_OK(store.NewSession(ctx).Exec("DROP TABLE kv_store")); }

  /// Runs a new service, and checks when its first two periods end.
  void ExpectFirstPeriodToEndAfter(Duration wait) {
    tasks::Queue<Time> ends(10);
    UsageStats restarted(around.Cfg, plugins, *values, around.Clock);
    restarted.RegisterSendReportCallback([&] { ends.Offer(around.Clock.Now()); });
    tasks::Group running;
    running.Start([&](const Context& ctx) { return restarted.Run(ctx); });

    around.Clock.AwaitTimers(1);
    for (const Duration period : {wait, Duration(24h)}) {
      // The timer leaves the schedule when it fires, so one that was early would be set anew before this goes on.
      around.Clock.Advance(period - 1s);
      around.Clock.AwaitTimers(1);
      around.Clock.Advance(1s);
      EXPECT_EQ(MUST(ends.Receive(ctx)), around.Clock.Now());
    }
    running.Cancel();
    EXPECT_FAILS(running.Wait(), ErrCanceled);
    EXPECT_EQ(ends.Poll(), std::nullopt);
  }

  const testkit::LogCapture log;
  plugins::testkit::FixedStore plugins;
  routing::RouteRegister routes;
  const std::unique_ptr<kvstore::KVStore> values = kvstore::ProvideService(store, around.Clock);
  const kvstore::NamespacedKVStore entries = kvstore::WithNamespace(*values, 0, "infra.usagestats");
  const std::unique_ptr<UsageStats> usageStats = ProvideService(around.Cfg, plugins, *values, routes, around.Clock);
};
ON_ALL_DATABASES(UsageStatsTest);

TEST_P(UsageStatsTest, MergesTheFiguresAndCountsTheFailures) {
  usageStats->RegisterMetricsFunc([](const Context&) { return Figures{{"a", 1}, {"b", 1}}; });
  usageStats->RegisterMetricsFunc([](const Context&) { return errors::New("broken"); });
  usageStats->RegisterMetricsFunc([](const Context&) { return Figures{{"b", 2}}; });

  EXPECT_EQ(MUST(json::Marshal(usageStats->GetUsageReport(ctx).Metrics)),
            R"({"a":1,"b":2,"stats.usagestats.debug.collect.error.count":1,)"
            R"("stats.usagestats.debug.collect.total.count":3})");
  EXPECT_THAT(log.Lines(), testing::Contains(R"(logger=infra.usagestats level=error )"
                                             R"(msg="Failed to fetch external metrics" error=broken)"));
}

TEST_P(UsageStatsTest, FirstReportsAtOnceAgreeOnOneLastingId) {
  std::vector<std::string> ids(6);
  tasks::Group reports;
  for (std::string& id : ids) {
    reports.Start([&](const Context& ctx) -> Result<> {
      id = usageStats->GetUsageReport(ctx).UsageStatsId;
      return {};
    });
  }
  ASSERT_OK(reports.Wait());

  const std::string stored = MUST(entries.Get(ctx, "anonymous_id")).value();
  EXPECT_THAT(stored, SizeIs(36));
  EXPECT_THAT(ids, testing::Each(stored));
}

TEST_P(UsageStatsTest, OnlyServerAdministratorsGetThePreview) {
  around.Cfg.BuildVersion = "9.2.0";
  around.Cfg.Packaging = "deb";
  ASSERT_OK(entries.Set(ctx, "anonymous_id", "known"));
  const auto previewFor = [&](web::testkit::Identify caller) {
    web::testkit::App app;
    app.Use(web::testkit::WithReqContext(std::move(caller)));
    routes.Register(app);
    return app.Serve("GET", "/api/admin/usage-report-preview");
  };

  EXPECT_EQ(previewFor({}).Status, 401);
  EXPECT_EQ(previewFor(web::testkit::SignedInAs(roletype::RoleAdmin)).Status, 403);
  const auto preview = previewFor([](models::ReqContext& c) { c.IsSignedIn = c.IsZephrinAdmin = true; });
  EXPECT_EQ(preview.Status, 200);
  EXPECT_EQ(preview.Body,
            text::Concat(R"({"version":"9_2_0","metrics":{"stats.usagestats.debug.collect.error.count":0,)"
                         R"("stats.usagestats.debug.collect.total.count":0},"os":"linux","arch":")",
                         os::Architecture, R"(","packaging":"deb","usageStatsId":"known"})"));
}

TEST_P(UsageStatsTest, NamesOnlyBuiltInAndValidlySignedPlugins) {
  for (const std::string status : {"internal", "valid", "invalid", "modified", "unsigned"}) {
    plugins.Clear();
    plugins.Load("p", plugins::TypePanel, plugins::SignatureStatus(status));
    EXPECT_EQ(usageStats->ShouldBeReported(ctx, "p"), status == "internal" || status == "valid") << status;
    EXPECT_FALSE(usageStats->ShouldBeReported(ctx, "unknown"));
  }
}

TEST_P(UsageStatsTest, APeriodLastsADayAcrossRestarts) {
  ExpectFirstPeriodToEndAfter(24h);
  EXPECT_EQ(MUST(entries.Get(ctx, "last_sent")), "2024-01-04T03:04:05Z");

  const std::pair<Duration, Duration> waitByAge[] = {{5h, 19h}, {24h - 30s, 1min}, {1000h, 1min}, {-10h, 34h}};
  for (const auto& [age, wait] : waitByAge) {
    SCOPED_TRACE(FormatDuration(age));
    ASSERT_OK(entries.Set(ctx, "last_sent", (around.Clock.Now() - age).Format(layouts::RFC3339)));
    ExpectFirstPeriodToEndAfter(wait);
  }

  ASSERT_OK(entries.Set(ctx, "last_sent", "yesterday"));
  ExpectFirstPeriodToEndAfter(24h);
  EXPECT_THAT(log.Find("Failed to parse last sent time"), SizeIs(1));
}

TEST_P(UsageStatsTest, GoesOnWithoutTheKeyValueStore) {
  DropTheTable();

  EXPECT_EQ(usageStats->GetUsageReport(ctx).UsageStatsId, "");
  ExpectFirstPeriodToEndAfter(24h);

  EXPECT_THAT(log.Find("Failed to get usage stats id"), SizeIs(1));
  EXPECT_THAT(log.Find("Failed to get last sent time"), SizeIs(1));
  EXPECT_THAT(log.Find("Failed to update last sent time"), SizeIs(2));
}

}  // namespace
}  // namespace lumeris::usagestats::service
