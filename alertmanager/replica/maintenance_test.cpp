/*
 * Runs `Maintenance` on a manual clock, with work that reports each run through a queue or signal,
 * so a test can tell when it happened. The runs take place apart from the test, which therefore
 * waits for a queue entry, a log line or a timer before it moves the clock again.
 */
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

// Only the context given to `Stop` carries this value, which tells the last run from the periodic
// ones.
constexpr ContextKey<std::string> Name;

TEST(Maintenance, WorksAtIntervalsAndALastTime) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Queue<std::string> runs(10);
  Maintenance maintenance(log, logging::Level::Info, 1s, clock);
  maintenance.Start(15min, [&](const Context& ctx) -> Result<size_t> {
    const std::string* name = ctx.Value(Name);
    TRY(runs.Send(ctx, name != nullptr ? *name : "periodic"));
    return name != nullptr ? errors::New("disk full") : Result<size_t>(7);
  });
  for (int i = 0; i < 2; ++i) {
    clock.AwaitTimers(1);
    clock.Advance(15min);
    EXPECT_EQ(MUST(runs.Receive({})), "periodic");
  }
  maintenance.Stop(Context().With(Name, "last"));
  EXPECT_EQ(MUST(runs.Receive({})), "last");
  EXPECT_EQ(log.Lines().back(), "info Creating shutdown snapshot failed err=disk full");
}

TEST(Maintenance, FollowsChangesAndTriesAgainAfterAFailure) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Queue<Duration> runs(10);
  Maintenance maintenance(log, logging::Level::Info, 1s, clock);
  // Has no effect: `awaitsRun` is true until `Start` resets it, so no timer is set.
  maintenance.NoteChange();
  const Time start = clock.Now();
  maintenance.Start(15min, [&](const Context&) -> Result<size_t> {
    const Duration elapsed = clock.Now() - start;
    runs.Offer(elapsed);
    // Fails just the first run, the one due a second after the start.
    return elapsed == 1s ? errors::New("disk full") : Result<size_t>(7);
  });
  const auto next = [&](Duration pause) {
    clock.Advance(pause);
    return MUST(runs.Receive({}));
  };
  // The first call sets the timer and the others find `awaitsRun` set, so all hundred lead to one
  // run.
  for (int i = 0; i < 100; ++i) {
    maintenance.NoteChange();
  }
  EXPECT_EQ(next(1s), 1s);
  // The retry timer is set before this line is logged. Advancing earlier could let the 20 seconds
  // count from a later time.
  EXPECT_SOON(log.Lines().back(), "info Running maintenance failed err=disk full");
  EXPECT_EQ(next(20s), 21s);
  EXPECT_EQ(next(15min), 15min + 21s);
  maintenance.NoteChange();
  EXPECT_EQ(next(1s), 15min + 22s);
}

TEST(Maintenance, AChangeDuringAFailureWaitsNoLongerThanOthers) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Queue<Duration> runs(10);
  Maintenance maintenance(log, logging::Level::Info, 1s, clock);
  const Time start = clock.Now();
  maintenance.Start(15min, [&](const Context&) -> Result<size_t> {
    // Sets a timer of 1s, which the failure replaces with 20s. As `awaitsRun` is set again, the
    // delay of 1s is restored, and the second run comes at 2s instead of 21s.
    maintenance.NoteChange();
    runs.Offer(clock.Now() - start);
    return errors::New("disk full");
  });
  maintenance.NoteChange();
  for (const Duration due : {1s, 2s}) {
    clock.Advance(1s);
    EXPECT_EQ(MUST(runs.Receive(Context().WithTimeout(30s))), due);
    EXPECT_SOON(log.Lines().back(), testing::StartsWith("info Running maintenance failed"));
  }
}

TEST(Maintenance, LeavesTimeForOthersAfterLongWork) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Queue<Instant> runs(10);
  tasks::Queue<size_t> ends(10);
  Maintenance maintenance(log, logging::Level::Info, 500ms, clock, 20s);
  maintenance.Start(15min, [&](const Context& ctx) {
    runs.Offer(clock.Monotonic());
    return ends.Receive(ctx);
  });
  const auto next = [&](Duration pause) {
    clock.Advance(pause);
    return MUST(runs.Receive(Context().WithTimeout(30s)));
  };
  maintenance.NoteChange();
  next(500ms);
  // The change noted at the start of a run is due after 500ms, so 10ms of work leave 490ms. Later
  // pauses are 20 times the shorter of the last two runs: 12s after 10ms gives 200ms, 900ms after
  // 12s gives 18s, and two runs of 1min are capped at 20s.
  const std::pair<Duration, Duration> cases[] = {{10ms, 490ms}, {12s, 200ms}, {900ms, 18s}, {1min, 18s}, {1min, 20s}};
  for (size_t size = 1; const auto& [took, pause] : cases) {
    maintenance.NoteChange();
    clock.Advance(took);
    const Instant end = clock.Monotonic();
    ends.Offer(size);
    EXPECT_SOON(log.Lines().back(), testing::EndsWith(text::Format("size=%d", size)));
    // The sleeper must have put its timer off to the end of the pause before the clock moves.
    clock.AwaitTimers(1);
    EXPECT_EQ(next(pause) - end, pause);
    ++size;
  }
  // A run still waits for `ends`. The expired context keeps the last run from waiting there as
  // well.
  maintenance.Stop(Context().WithTimeout(0s));
}

TEST(Maintenance, EndsWorkThatWaits) {
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  tasks::Signal began;
  Maintenance maintenance(log, logging::Level::Error, 1s, clock);
  maintenance.Start(15min, [&](const Context& ctx) -> Result<size_t> {
    // True for the sleeper's context, which `Stop` ends, and false for the empty one of the last
    // run.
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
  // The interrupted run returns an error too, but `RunNow` does not log one once its context is
  // done.
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::HasSubstr("failed"))));
}

}  // namespace
}  // namespace lumeris::alertmanager::replica
