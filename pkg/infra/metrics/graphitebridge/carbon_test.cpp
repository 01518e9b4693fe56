// Against Graphite's own daemon, which drops without an answer whatever it cannot read.

#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/metrics/graphitebridge/bridge.h"

namespace lumeris::graphitebridge {
namespace {

// Takes three values in this order: the storage folder, the port for metric lines and the port for
// cache queries. LOG_UPDATES must stay on, because the test learns of each write from the log.
constexpr std::string_view CarbonSettings = R"([cache]
STORAGE_DIR = %s
LINE_RECEIVER_INTERFACE = 127.0.0.1
LINE_RECEIVER_PORT = %d
PICKLE_RECEIVER_PORT = 0
CACHE_QUERY_INTERFACE = 127.0.0.1
CACHE_QUERY_PORT = %d
ENABLE_TAGS = False
LOG_UPDATES = True
)";

TEST(Carbon, StoresWhatTheBridgePushes) {
  const testkit::TempFolder folder;
  const int port = testkit::FreePort();
  folder.Write("storage-schemas.conf", "[all]\npattern = .*\nretentions = 60s:1d\n");
  const std::string settings =
      folder.Write("carbon.conf", text::Format(CarbonSettings, folder.Path(), port, testkit::FreePort()));
  testkit::Process carbon({.Arguments = {"carbon-cache", "--config", settings, "--debug", "start"},
                           .Environment = {{"GRAPHITE_ROOT", folder.Path()}, {"PYTHONUNBUFFERED", "1"}}});
  // A push before the daemon listens would find the port closed.
  carbon.AwaitOutput(text::Format("starting on %d", port));

  prom::Registry registry;
  // The slash and the dot in this value must both come out as underscores, giving `_a_b`, or the
  // path would gain a level.
  registry.AddVec<prom::Counter>({.Name = "api_calls_total"}, {"to"}).With({"/a.b"}).Add(1'500'000);
  // The value 0.25 lies above the only bound, so the 0.005 bucket stays at 0 while the infinite
  // bucket and the count reach 1.
  registry.Add<prom::Histogram>({.Name = "wait", .Buckets = {0.005}}).Observe(0.25);
  Bridge bridge = MUST(NewBridge({.URL = text::Format("127.0.0.1:%d", port), .Prefix = "prod.", .Gatherer = &registry},
                                 tasks::Clock::System()));
  ASSERT_OK(bridge.Push({}));

  const std::pair<std::string, std::string> expected[] = {
      {"api/calls_total/to/_a_b/count", "1500000.000000"},
      {"wait_bucket/le/0_005", "0.000000"},
      {"wait_bucket/le/_Inf", "1.000000"},
      {"wait_count/count", "1.000000"},
      {"wait_sum/sum", "0.250000"},
  };
  // The daemon writes after it has taken in the push, so the files are read only once it has
  // logged as many writes as there are series.
  for (size_t i = 0; i < std::size(expected); ++i) {
    carbon.AwaitOutput("wrote 1 datapoints for prod.");
  }
  for (const auto& [series, value] : expected) {
    const testkit::Outcome stored =
        testkit::Run({{"whisper-fetch", "--drop=nulls", folder / ("whisper/prod/" + series + ".wsp")}});
    EXPECT_THAT(stored.Output, testing::EndsWith("\t" + value + "\n")) << series;
  }
}

}  // namespace
}  // namespace lumeris::graphitebridge
