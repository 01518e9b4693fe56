/*
 * Wakes tasks from threads, timers, queues and tickers, and checks that runs never overlap, that
 * no wake-up is lost and that a stopped task stays quiet. Manual clocks fire timers when a test
 * advances them, while queues and signals bring results from the pool back to the test thread.
 * What a task's function uses is declared before the task, whose destructor waits for a run in
 * progress.
 */
#include "base/tasks/sleeper.h"

#include <pthread.h>

#include "base/tasks/aligned_ticker.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::tasks {
namespace {

TEST(Sleeper, RunsOneAtATimeAndMissesNoWakeUp) {
  constexpr int all = 4 * 1000;
  std::atomic<int> wanted = 0;
  std::atomic<int> running = 0;
  Signal sawAll;
  Sleeper task(Clock::System(), [&](const Context&) {
    EXPECT_EQ(++running, 1);
    if (wanted == all) {
      sawAll.Set();
    }
    --running;
  });
  Group wakers;
  for (int waker = 0; waker < 4; ++waker) {
    wakers.Start([&](const Context&) -> Result<> {
      for (int i = 0; i < all / 4; ++i) {
        // Counting comes before waking, so a run that begins after the last `Wake` reads 4000. If
        // that wake-up were lost, `sawAll` might never be set.
        ++wanted;
        task.Wake();
      }
      return {};
    });
  }
  EXPECT_OK(sawAll.Wait({}));
}

TEST(Sleeper, KeepsItsRhythmByTheClockAlsoAfterAnException) {
  testkit::ManualClock clock;
  Queue<Duration> runs(1);
  Sleeper task(clock, [&](const Context&) {
    // Set before the offer and the exception: once the test has received the item of the run at
    // 1min, the timer is due at 16min. The advance to 15min must therefore bring nothing.
    task.WakeAfter(15min);
    runs.Offer(clock.Monotonic().time_since_epoch());
    errors::Fail("broken");
  });
  task.WakeAfter(1min);
  clock.Advance(1min);
  EXPECT_EQ(MUST(runs.Receive({})), 1min);
  clock.Advance(14min);
  EXPECT_EQ(runs.Poll(), std::nullopt);
  clock.Advance(1min);
  EXPECT_EQ(MUST(runs.Receive({})), 16min);
}

TEST(Sleeper, IsWokenByWhatItsSourcesHaveToTake) {
  testkit::ManualClock clock;
  Queue<int> jobs(2);
  AlignedTicker ticker(clock, 10s);
  const Time firstTick = ticker.Next();
  Queue<std::string> taken(0);
  Sleeper task(clock, [&](const Context& ctx) {
    while (const std::optional<int> job = jobs.Poll()) {
      taken.Send(ctx, std::to_string(*job)).Ignore();
    }
    while (const std::optional<Time> tick = ticker.Poll()) {
      taken.Send(ctx, std::to_string((*tick - firstTick) / 1s)).Ignore();
    }
  });
  // Offered before anything watches the queue, so it is the readiness check in `WakeOn` that has
  // to notice it.
  jobs.Offer(7);
  task.WakeOn(jobs);
  task.WakeOn(ticker);
  EXPECT_EQ(MUST(taken.Receive({})), "7");
  jobs.Offer(8);
  EXPECT_EQ(MUST(taken.Receive({})), "8");
  // Passes two ticks, one at `firstTick` and one 10s later, which the function reports as "0" and
  // "10".
  clock.Advance(20s);
  EXPECT_EQ(MUST(taken.Receive({})), "0");
  EXPECT_EQ(MUST(taken.Receive({})), "10");
}

TEST(Sleeper, StoppingEndsARunAndEveryLaterOne) {
  testkit::ManualClock clock;
  // Some of these are stopped before their run has begun, and some after.
  for (int i = 0; i < 200; ++i) {
    auto used = std::make_unique<int>(i);
    Sleeper task(clock, [&](const Context& ctx) {
      // A run that has begun stays here until `Stop` cancels it, so `Stop` really has something to
      // wait for.
      EXPECT_TRUE(WaitForEnd(ctx).Is(ErrCanceled));
      ++*used;
    });
    task.Wake();
    task.Stop();
    // No run may be left by now: a late one would increment through a null pointer. The wake-up
    // that follows must not start one either.
    used = nullptr;
    task.Wake();
  }

  const CancelScope parent = Context().WithCancel();
  int runs = 0;
  Signal stopped;
  Sleeper stopsItself(
      clock,
      [&](const Context&) {
        ++runs;
        stopsItself.Wake();
        // Called from its own run, this cancels without waiting. The wake-up before it comes to
        // nothing, because the scope is checked before each further run.
        stopsItself.Stop();
        stopped.Set();
      },
      parent);
  Sleeper neverRuns(clock, [&](const Context&) { ++runs; }, parent);
  stopsItself.Wake();
  EXPECT_OK(stopped.Wait({}));
  parent.Cancel();
  neverRuns.Wake();
  neverRuns.Stop();
  // `stopped` is set while the function is still running, so this waits for the real end of the
  // run before `runs` is read.
  stopsItself.Stop();
  EXPECT_EQ(runs, 1);
}

TEST(Sleeper, ItsFunctionMayDestroyIt) {
  testkit::ManualClock clock;
  Signal released;
  const auto release = [&](const int* number) {
    delete number;
    released.Set();
  };
  std::unique_ptr<Sleeper> task;
  // The function owns `held`, whose deleter sets `released`, so the signal tells that the function
  // object itself is gone.
  task = std::make_unique<Sleeper>(
      clock, [&task, held = std::unique_ptr<int, decltype(release)>(new int(7), release)](const Context& ctx) {
        task->Wake();
        task->WakeAfter(1s);
        // The destructor hands the function to the `Run` on this thread's stack, which keeps
        // `held` alive for the lines below, and `ctx` is the run's own copy.
        task = nullptr;
        EXPECT_TRUE(ctx.IsDone());
        EXPECT_EQ(*held, 7);
      });
  task->Wake();
  EXPECT_OK(released.Wait({}));
  // Passes the time set by `WakeAfter`, at which the destroyed task's timer must not fire.
  clock.Advance(1s);
}

TEST(Sleeper, TriesAgainWhenTheSystemHasNoThread) {
  testkit::ManualClock clock;
  Signal ran;
  Sleeper task(clock, [&](const Context&) { ran.Set(); });

  pthread_attr_t usual;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  pthread_attr_t impossible;
  pthread_attr_init(&impossible);
  // No thread can get a stack of 2^60 bytes, so starting a new one fails while this is the
  // default.
  ASSERT_EQ(pthread_attr_setstacksize(&impossible, size_t{1} << 60U), 0);
  ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
  Group busy({}, Group::OnFailure::KeepGoing);
  // Takes up threads that the pool may still have idle, until a start fails, so that the wake-up
  // below finds none.
  while (busy.Start([](const Context& ctx) -> Result<> { return WaitForEnd(ctx); })) {
  }
  task.Wake();
  ASSERT_EQ(pthread_setattr_default_np(&usual), 0);

  // The failed submission has set the retry timer to 1s on this clock, and with the usual
  // attributes restored the second attempt can get a thread.
  clock.Advance(1s);
  EXPECT_OK(ran.Wait({}));
}

}  // namespace
}  // namespace lumeris::tasks
