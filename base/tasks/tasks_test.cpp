/*
 * Exercises groups, tickers, timers, queues, shared flights and descriptor waits, with the order
 * of events forced rather than hoped for. A manual clock decides when time passes in the timing
 * tests, and `OnFirstWait` acts at the moment when a thread begins to wait, for instance to cancel
 * another task. Groups run the other side of each exchange, and the error that their `Wait`
 * returns is often part of what is checked.
 */
#include <poll.h>
#include <unistd.h>

#include <latch>

#include "base/os/descriptor.h"
#include "base/tasks/group.h"
#include "base/tasks/once.h"
#include "base/tasks/queue.h"
#include "base/tasks/ticker.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::tasks {
namespace {

constexpr errors::Named ErrBroken{"broken"};

/// Runs `action` when the calling thread first waits: the way to act on a wait that has certainly begun.
class OnFirstWait final : public WaitObserver {
 public:
  // Has to be made on the thread whose wait it is meant to catch.
  explicit OnFirstWait(std::function<void()> action) : action(std::move(action)) { ObserveWaits(this); }
  ~OnFirstWait() { ObserveWaits(nullptr); }

  void AboutToWait() override {
    // Unregisters before acting, so that neither a wait inside `action` nor a later one runs it
    // again.
    ObserveWaits(nullptr);
    action();
  }

 private:
  std::function<void()> action;
};

TEST(Group, TheFirstFailureCancelsTheOthersAndAllAreJoined) {
  std::atomic<int> ended = 0;
  Group group;
  for (int i = 0; i < 50; ++i) {
    group.Start([&](const Context& ctx) -> Result<> {
      const Error why = WaitForEnd(ctx);
      ++ended;
      return why;
    });
  }
  group.Start([](const Context&) -> Result<> { errors::Fail(ErrBroken); });
  // The 50 cancellation errors that follow from the failure must not take its place, and the
  // exception arrives as an ordinary error.
  EXPECT_FAILS(group.Wait(), ErrBroken);
  EXPECT_EQ(ended, 50);
}

TEST(Group, MayKeepGoingAfterAFailure) {
  Group group({}, Group::OnFailure::KeepGoing);
  group.Start([](const Context&) -> Result<> { return ErrBroken; });
  EXPECT_FAILS(group.Wait(), ErrBroken);
  // The failure is reported by `Wait`, yet it has not ended the context.
  EXPECT_OK(group.GetContext().Check());
}

TEST(Ticker, LateTicksCollapseOrCatchUp) {
  const std::pair<Ticker::LateTicks, std::vector<Duration>> cases[] = {
      {Ticker::LateTicks::CollapseIntoOne, {10s, 40s}},
      {Ticker::LateTicks::CatchUp, {10s, 20s, 30s, 40s}},
  };
  for (const auto& [lateTicks, expected] : cases) {
    testkit::ManualClock clock;
    Ticker ticker(clock, 10s, lateTicks);
    // Leaves the ticks of 10s, 20s and 30s untaken. Collapsing returns the one due at 10s and goes
    // on at 40s, while catching up returns all three. Either way the next wait begins at 35s, and
    // the 5s added by `advance` end it.
    clock.Advance(35s);
    const OnFirstWait advance([&] { clock.Advance(5s); });
    for (const Duration due : expected) {
      EXPECT_EQ(MUST(ticker.Wait({})).time_since_epoch(), due);
    }
  }
}

TEST(Timer, FiresAtItsLastSettingUnlessStopped) {
  testkit::ManualClock clock;
  std::vector<Duration> fired;
  Timer timer(clock, [&] { fired.push_back(clock.Monotonic().time_since_epoch()); });
  timer.Set(1s);
  // Replaces the setting of 1s, so the advance by 5s fires once, and the callback reads 3s on the
  // clock.
  timer.Set(3s);
  clock.Advance(5s);
  timer.Set(1s);
  timer.Stop();
  clock.Advance(5s);
  EXPECT_THAT(fired, testing::ElementsAre(3s));
}

TEST(Sleep, IsWokenByTheClockOrTheContext) {
  testkit::ManualClock clock;
  Group group;
  group.Start([&](const Context& ctx) { return Sleep(ctx, clock, 1min); });
  // If the clock moved before the task had set its timer, the sleep would count its minute from
  // the later time and not end.
  clock.AwaitTimers(1);
  clock.Advance(1min);
  EXPECT_OK(group.Wait());

  // This sleep takes no manual clock and lasts an hour, so here it is the cancellation that ends
  // it.
  group.Start([&](const Context& ctx) { return Sleep(ctx, 1h); });
  group.Cancel();
  EXPECT_FAILS(group.Wait(), ErrCanceled);
}

TEST(Queue, CarriesEveryItemOnceAtAnyCapacity) {
  for (const size_t capacity : {0, 1, 16}) {
    Queue<std::unique_ptr<int>> queue(capacity);
    std::atomic<int> sum = 0;
    Group receivers;
    Group senders;
    for (int task = 0; task < 4; ++task) {
      receivers.Start([&](const Context& ctx) -> Result<> {
        while (true) {
          // The loop has no exit of its own: `TRY` leaves it with the error once the queue is
          // closed and empty.
          sum += *TRY(queue.Receive(ctx));
        }
      });
      senders.Start([&](const Context& ctx) -> Result<> {
        for (int i = 1; i <= 100; ++i) {
          TRY(queue.Send(ctx, std::make_unique<int>(i)));
        }
        return {};
      });
    }
    EXPECT_OK(senders.Wait());
    // Closed only after the senders are joined, because a send to a closed queue fails. Items
    // still inside can be received afterwards.
    queue.Close();
    EXPECT_FAILS(receivers.Wait(), ErrQueueClosed);
    // Each of the 4 senders sends 1 to 100, which adds up to 5050; a lost or doubled item would
    // change the sum.
    EXPECT_EQ(sum, 4 * 5050);
  }
}

TEST(Queue, ASenderThatGivesUpLeavesNothingBehind) {
  Queue<int> queue(1);
  EXPECT_TRUE(queue.Offer(1));
  EXPECT_FALSE(queue.Offer(2));

  const CancelScope scope = Context().WithCancel();
  const OnFirstWait cancel([&] { scope.Cancel(); });
  // The queue is full, so this send has to wait and is canceled while it does. That its 3 was
  // withdrawn shows below, where only the 1 comes out.
  EXPECT_FAILS(queue.Send(scope, 3), ErrCanceled);

  queue.Close();
  EXPECT_FAILS(queue.Send({}, 4), ErrQueueClosed);
  EXPECT_EQ(MUST(queue.Receive({})), 1);
  EXPECT_FAILS(queue.Receive({}), ErrQueueClosed);
}

TEST(WaitForAny, AnswersTheSourceThatBecameReady) {
  Signal stop;
  Queue<int> jobs(1);
  // Neither source is ready at first, so the item arrives just as `WaitForAny` begins to wait.
  const OnFirstWait offer([&] { jobs.Offer(1); });
  EXPECT_EQ(MUST(WaitForAny({}, {&stop, &jobs})), &jobs);
  // Waiting took nothing, so the item is still there.
  EXPECT_EQ(jobs.Poll(), 1);
  EXPECT_FAILS(WaitForAny(Context().WithTimeout(1ms), {&stop, &jobs}), ErrDeadlineExceeded);
}

TEST(SingleFlight, CallersAtTheSameTimeShareOneRun) {
  SingleFlight<int> flights;
  std::atomic<int> runs = 0;
  std::latch othersWait(3);
  Group others;
  const auto lead = [&]() -> Result<int> {
    for (int i = 0; i < 3; ++i) {
      others.Start([&](const Context& ctx) {
        const OnFirstWait count([&] { othersWait.count_down(); });
        const Result<int> shared = flights.Do(ctx, "key", [&]() -> Result<int> { return ++runs; });
        EXPECT_EQ(shared.Or(0), 1);
        return shared.Status();
      });
    }
    // Holds the leader's run open until all three others have begun to wait. Ending sooner could
    // let a late caller start a run of its own, and `runs` would pass 1.
    othersWait.wait();
    return ++runs;
  };
  EXPECT_EQ(MUST(flights.Do({}, "key", lead)), 1);
  EXPECT_OK(others.Wait());
  // The earlier flight is over and its result is not kept, so this call runs its function and gets
  // 2.
  EXPECT_EQ(MUST(flights.Do({}, "key", [&]() -> Result<int> { return ++runs; })), 2);
}

TEST(SingleFlight, WhoGivesUpDoesSoForHimselfAlone) {
  SingleFlight<int> flights;
  Signal begun;
  Group impatient;
  impatient.Start([&](const Context& ctx) {
    const auto work = [&]() -> Result<int> {
      begun.Set();
      // Nobody can set this temporary signal, so the work ends only with its caller's context.
      TRY(Signal().Wait(ctx));
      return 1;
    };
    return flights.DoPersistently(ctx, "key", work).Status();
  });
  MUST(begun.Wait({}));
  // Cancels the first caller once this thread waits for the shared flight. Instead of inheriting
  // that cancellation, the second call runs its own function and gets 2.
  const OnFirstWait cancel([&] { impatient.Cancel(); });
  EXPECT_EQ(MUST(flights.DoPersistently({}, "key", []() -> Result<int> { return 2; })), 2);
  EXPECT_FAILS(impatient.Wait(), ErrCanceled);
}

TEST(SingleFlight, WhoseTimeIsOverFailsAlone) {
  SingleFlight<int> flights;
  Signal begun;
  Signal mayEnd;
  Group late;
  late.Start([&](const Context& ctx) {
    // This deadline has passed before the work begins, but the work notices only at its own check.
    const CancelScope over = ctx.WithDeadline(Instant());
    const auto work = [&]() -> Result<int> {
      begun.Set();
      // Waits with a context that does not end, which keeps the flight open until the other caller
      // has joined it.
      MUST(mayEnd.Wait({}));
      TRY(over.Check());
      return 1;
    };
    return flights.DoPersistently(over, "key", work).Status();
  });
  MUST(begun.Wait({}));
  const OnFirstWait end([&] { mayEnd.Set(); });
  EXPECT_EQ(MUST(flights.DoPersistently({}, "key", []() -> Result<int> { return 2; })), 2);
  EXPECT_FAILS(late.Wait(), ErrDeadlineExceeded);
}

TEST(SingleFlight, WorkInAGroupOutlivesItsCallers) {
  SingleFlight<int> flights;
  Signal mayEnd;
  Group working;
  const auto work = [&](const Context& ctx) -> Result<int> {
    TRY(mayEnd.Wait(ctx));
    return 1;
  };
  const CancelScope gone = Context().WithCancel();
  gone.Cancel();
  // The caller's context has ended already, so the call fails, but the work it started goes on in
  // `working`.
  EXPECT_FAILS(flights.DoInGroup(gone, "key", working, work), ErrCanceled);
  const OnFirstWait end([&] { mayEnd.Set(); });
  // Joins the run still in progress and gets its 1; the function passed here, which would give 2,
  // is not called.
  EXPECT_EQ(MUST(flights.DoInGroup({}, "key", working, [](const Context&) -> Result<int> { return 2; })), 1);
  // Joins the first run, so that the next call finds no flight to share and runs its own function.
  EXPECT_OK(working.Wait());
  EXPECT_EQ(MUST(flights.DoInGroup({}, "key", working, [](const Context&) -> Result<int> { return 2; })), 2);
}

TEST(WaitForDescriptor, EndsWithTheContextTheDeadlineOrReadiness) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const os::Descriptor reading(ends[0]);
  const os::Descriptor writing(ends[1]);

  EXPECT_FAILS(WaitForDescriptor(Context().WithTimeout(1ms), reading.Get(), POLLIN), ErrDeadlineExceeded);
  const CancelScope alive = Context().WithCancel();
  // A deadline passed as an argument ends the wait with 0, meaning no events, whereas the end of
  // the context above is an error.
  EXPECT_EQ(MUST(WaitForDescriptor(alive, reading.Get(), POLLIN, DeadlineAfter(1ms))), 0);
  ASSERT_EQ(write(writing.Get(), "x", 1), 1);
  EXPECT_EQ(MUST(WaitForDescriptor(alive, reading.Get(), POLLIN)), POLLIN);
}

}  // namespace
}  // namespace lumeris::tasks
