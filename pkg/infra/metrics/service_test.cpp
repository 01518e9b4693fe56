/*
 * Runs the service against settings in memory, a receiver that takes the pushes, and a clock that
 * moves only when told to. Each case builds its own registry and catalogue, so counts don't leak
 * from one to the next.
 */
#include "pkg/infra/metrics/service.h"

#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/graphitebridge/testkit/receiver.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::metrics {
namespace {

using namespace std::chrono_literals;

TEST(InternalMetricsService, NeedsItsSection) {
  prom::Registry registry;
  Catalogue catalogue(registry);
  EXPECT_FAILS(ProvideService(setting::Cfg(), catalogue, tasks::Clock::System()),
               R"(unable to find metrics config section: section "metrics" does not exist)");
}

TEST(InternalMetricsService, WithoutGraphiteOnlyCountsTheStart) {
  prom::Registry registry;
  Catalogue catalogue(registry);
  const auto service = MUST(ProvideService(testkit::LoadCfg(), catalogue, tasks::Clock::System()));
  const testkit::LogCapture capture;
  // Canceled before Run, which therefore returns at once, yet has to count the start first.
  const CancelScope stopped = Context().WithCancel();
  stopped.Cancel();

  EXPECT_FAILS(service->Run(stopped), ErrCanceled);
  EXPECT_EQ(catalogue.InstanceStart.Value(), 1);
  EXPECT_THAT(capture.Lines(), testing::IsEmpty());
}

TEST(InternalMetricsService, PushesAsTheSettingsSay) {
  // "soon" is no number and gives the default of 10 seconds, while 0 and -5 both reach the bridge
  // as 0, for which it pushes after 15. The third prefix shows that other references stay
  // unresolved: "%(address)s." only has its odd characters replaced by "_".
  const struct {
    std::string intervalSetting;
    std::string prefixSetting;
    Duration interval;
    std::string prefix;
  } cases[] = {
      {"30", "%(instance_name)s.of.%(instance_name)s.", 30s, "web_01.of.web_01."},
      {"soon", "", 10s, "prod.zephrin.web_01."},
      {"0", "%(address)s.", 15s, "__address_s."},
      {"-5", "p", 15s, "p"},
  };
  for (const auto& [intervalSetting, prefixSetting, interval, prefix] : cases) {
    SCOPED_TRACE(intervalSetting);
    graphitebridge::testkit::Receiver graphite;
    prom::Registry registry;
    Catalogue catalogue(registry);
    testkit::ManualClock clock;
    const setting::Cfg cfg = testkit::LoadCfg(text::Format(
        "instance_name = web.01\n[metrics]\ninterval_seconds = %s\n[metrics.graphite]\naddress = %s\nprefix = %s",
        intervalSetting, graphite.Address(), prefixSetting));
    const auto service = MUST(ProvideService(cfg, catalogue, clock));
    tasks::Group running;
    running.Start([&](const Context& ctx) { return service->Run(ctx); });

    // The service runs concurrently. Its timer must exist before the clock moves, or the interval
    // would begin too late.
    clock.AwaitTimers(1);
    // Counters are sent as differences: 1 for the start, then 0 because nothing was counted since.
    for (const int starts : {1, 0}) {
      clock.Advance(interval);
      EXPECT_THAT(graphite.NextPush(),
                  testing::Contains(text::Format("%sardentix_lumeris_tessaly_instance_start_total.count %d %d", prefix,
                                                 starts, clock.Now().Unix())));
    }
    running.Cancel();
    EXPECT_FAILS(running.Wait(), ErrCanceled);
  }
}

}  // namespace
}  // namespace lumeris::metrics
