#include "alertmanager/replica/maintenance.h"

#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::replica {
namespace {

using testing::ElementsAre;

constexpr ContextKey<std::string> Name;

TEST(Maintenance, WorksAtIntervalsAndALastTime) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Queue<std::string> runs(10);
  Maintenance maintenance(log, logging::Level::Info, clock);
  maintenance.Start(15min, [&](const Context& ctx) -> Result<size_t> {
    const std::string* name = ctx.Value(Name);
    TRY(runs.Send(ctx, name != nullptr ? *name : "periodic"));
    return errors::New("disk full");
  });
  for (int i = 0; i < 2; ++i) {
    clock.AwaitTimers(1);
    clock.Advance(15min);
    EXPECT_EQ(MUST(runs.Receive({})), "periodic");
  }
  maintenance.Stop(Context().With(Name, "last"));
  EXPECT_EQ(MUST(runs.Receive({})), "last");
  EXPECT_THAT(log.Lines(), testing::Contains("info Running maintenance failed err=disk full"));
  EXPECT_EQ(log.Lines().back(), "info Creating shutdown snapshot failed err=disk full");
}

TEST(Maintenance, EndsWorkThatWaits) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Signal began;
  Maintenance maintenance(log, logging::Level::Error, clock);
  maintenance.Start(15min, [&](const Context& ctx) -> Result<size_t> {
    if (ctx.CanEnd()) {
      began.Set();
      return tasks::WaitForEnd(ctx);
    }
    return 7;
  });
  clock.Advance(15min);
  ASSERT_OK(began.Wait({}));
  maintenance.Stop({});
  EXPECT_EQ(log.Lines().back(), "debug Maintenance done duration=0s size=7");
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::HasSubstr("failed"))));
}

}  // namespace
}  // namespace lumeris::alertmanager::replica
