/*
 * Starts pauses on a clock and on a signal, each of which reports its name and outcome to a queue,
 * and checks that every continuation is called once with the right result.
 */
#include "base/tasks/then.h"

#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::tasks {
namespace {

TEST(Then, GoesOnOnceAfterTheWaitOrWhenTheContextEnds) {
  testkit::ManualClock clock;
  Signal signal;
  const CancelScope scope = Context().WithCancel();
  Queue<std::string> outcomes(10);
  const auto note = [&](std::string_view name) {
    return [&outcomes, name](const Result<>& waited) {
      outcomes.Offer(text::Format("%s: %s", name, waited ? "over" : waited.Err().Text()));
    };
  };
  const auto next = [&] { return MUST(outcomes.Receive({})); };

  SleepThen(scope, clock, 15s, note("first"));
  SleepThen(scope, clock, 1min, note("second"));
  WaitThen(scope, signal, note("signal"));
  clock.AwaitTimers(2);
  clock.Advance(15s);
  EXPECT_EQ(next(), "first: over");
  signal.Set();
  EXPECT_EQ(next(), "signal: over");
  scope.Cancel();
  EXPECT_EQ(next(), "second: context canceled");
  // The signal is set and the scope has ended, so both would end the wait; the outcome comes from
  // the context, hence "canceled" and not "over".
  WaitThen(scope, signal, note("late"));
  EXPECT_EQ(next(), "late: context canceled");
  // Moves the clock to 75s, past the minute of "second", whose continuation has already run and
  // must not run again.
  clock.Advance(1min);
  EXPECT_EQ(outcomes.Poll(), std::nullopt);
}

}  // namespace
}  // namespace lumeris::tasks
