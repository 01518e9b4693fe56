/*
 * Runs notification stages on two alerts, "a" and "b", and checks which of them pass, what the
 * context carries on and which failure ends the run. The fixture turns a stage's callback into a
 * return value through a queue, so a test can treat the stage as a plain call. Steps made of
 * lambdas surround the stage under test, and a manual clock decides when a wait is over. The last
 * tests need no fixture: they check group keys, attempt reports and retryable errors.
 */
#include "alertmanager/notify/stage.h"

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/integration.h"
#include "alertmanager/timeinterval/timeinterval.h"
#include "alertmanager/types/muter.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::notify {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using types::AlertSlice;

/// Does what the test says.
class Step final : public QuickStage {
 public:
  using Function = std::function<Result<Passed>(const Context&, AlertSlice)>;

  explicit Step(Function function) : function(std::move(function)) {}

  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    return function(ctx, std::move(alerts));
  }

 private:
  const Function function;
};

/// Signals another one that it is running, and waits for the other's signal.
class Meeting final : public Stage {
 public:
  Meeting(tasks::Signal& own, const tasks::Signal& other) : own(own), other(other) {}

  void Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice /*alerts*/, Next next) const override {
    // Set before the wait: if both meetings waited first, neither signal would ever come.
    own.Set();
    // `Exec` may have returned by the time this runs, so it holds its own copy of the context. It
    // is mutable because calling `next` needs a non-const object.
    tasks::WaitThen(ctx, other, [ctx, next = std::move(next)](const Result<>& met) mutable {
      next(met ? Result<Passed>(Passed{ctx, {}}) : met.Err());
    });
  }

 private:
  tasks::Signal& own;
  const tasks::Signal& other;
};

StagePtr Do(Step::Function function) {
  return std::make_shared<Step>(std::move(function));
}

StagePtr Fail(std::string text) {
  return Do([text = std::move(text)](const Context&, const AlertSlice&) { return errors::New(text); });
}

class StageTest : public testing::Test {
 protected:
  // The stage gets a copy of `alerts`, so a test can compare the outcome with the originals. One
  // place in the queue is enough, as a stage calls `next` once.
  Result<Stage::Passed> Exec(const StagePtr& stage, const Context& ctx = {}) {
    tasks::Queue<Result<Stage::Passed>> outcome(1);
    stage->Exec(ctx, log, alerts, [&](Result<Stage::Passed> passed) { outcome.Offer(std::move(passed)); });
    // Waits without `ctx`, so a cancellation in the outcome comes from the stage and not from this
    // wait.
    return MUST(outcome.Receive({}));
  }

  /// The names of the alerts that got through.
  Result<std::vector<std::string>> Run(const StagePtr& stage, const Context& ctx = {}) {
    std::vector<std::string> names;
    const Stage::Passed passed = TRY(Exec(stage, ctx));
    for (const types::AlertPtr& alert : passed.Alerts) {
      names.emplace_back(alert->Name());
    }
    return names;
  }

  testkit::CapturedLog log;
  testkit::ManualClock clock;
  AlertSlice alerts{std::make_shared<types::Alert>(types::Alert{{.Labels = {{"alertname", "a"}}}}),
                    std::make_shared<types::Alert>(types::Alert{{.Labels = {{"alertname", "b"}}}})};
};

TEST_F(StageTest, RoutesByReceiver) {
  const StagePtr stage = NewRoutingStage({{"team", Fail("found")}});
  EXPECT_FAILS(Run(stage), "receiver missing");
  EXPECT_FAILS(Run(stage, Context().With(ReceiverName, "other")), "stage for receiver missing");
  EXPECT_FAILS(Run(stage, Context().With(ReceiverName, "team")), "found");
}

TEST_F(StageTest, RunsInSequenceWhileAlertsAreLeft) {
  const StagePtr mark = Do([](const Context& ctx, AlertSlice passing) -> Result<Stage::Passed> {
    return Stage::Passed{ctx.With(ReceiverName, "marked"), std::move(passing)};
  });
  const StagePtr dropOne = Do([](const Context& ctx, AlertSlice passing) -> Result<Stage::Passed> {
    EXPECT_EQ(*ctx.Value(ReceiverName), "marked");
    passing.pop_back();
    return Stage::Passed{ctx, std::move(passing)};
  });
  EXPECT_THAT(MUST(Run(NewMultiStage({mark, dropOne}))), ElementsAre("a"));
  // The second drop leaves nothing, so the failing step is skipped; otherwise its failure would be
  // the result.
  EXPECT_THAT(MUST(Run(NewMultiStage({mark, dropOne, dropOne, Fail("not reached")}))), IsEmpty());
  EXPECT_FAILS(Run(NewMultiStage({mark, Fail("first"), Fail("second")})), "first");
}

TEST_F(StageTest, RunsSideBySideAndGathersAllFailures) {
  // Each of the two waits for the other, so they can't run one after the other.
  tasks::Signal first;
  tasks::Signal second;
  const auto meet = [](tasks::Signal& own, const tasks::Signal& other) {
    return std::make_shared<Meeting>(own, other);
  };
  // The meetings pass on no alerts, yet both come out: the fan-out hands on its own input.
  EXPECT_THAT(MUST(Run(NewFanoutStage({meet(first, second), meet(second, first)}))), ElementsAre("a", "b"));
  EXPECT_THAT(MUST(Run(NewFanoutStage({}))), ElementsAre("a", "b"));

  // `second` is still set from the run above, so this meeting needs no partner. Equal failures are
  // both kept, in one text.
  EXPECT_FAILS(Run(NewFanoutStage({Fail("x"), meet(first, second), Fail("x")})), "x; x");
}

TEST_F(StageTest, DropsWhatIsMuted) {
  struct MutesB final : types::Muter {
    bool Mutes(const types::LabelSet& labels) override { return labels.Get("alertname") == "b"; }
  } muter;
  EXPECT_THAT(MUST(Run(NewMuteStage(muter))), ElementsAre("a"));
}

TEST_F(StageTest, DropsEverythingWithinMuteTimes) {
  const timeinterval::TimeInterval midnight{.Times = std::vector{timeinterval::TimeRange{0, 60}}};
  const timeinterval::TimeInterval noon{.Times = std::vector{timeinterval::TimeRange{720, 780}}};
  const StagePtr stage = NewTimeMuteStage({{"midnight", {midnight}}, {"both", {noon, midnight}}});
  // 01:30 in a zone one hour ahead is 00:30 UTC, minute 30 of the day and so within `midnight`.
  // Taken as local time it would be minute 90, outside both ranges.
  const Time inside = Time::FromCivil({.Year = 2024, .Hour = 1, .Minute = 30}, Zone::Fixed(3600));
  const auto run = [&](const Time& now, std::vector<std::string> names) {
    return Run(stage, Context().With(Now, now).With(MuteTimeIntervals, std::move(names)));
  };
  EXPECT_THAT(MUST(run(inside, {"midnight"})), IsEmpty());
  // `both` holds through its second interval, and then the unknown name doesn't matter.
  EXPECT_THAT(MUST(run(inside, {"both", "unknown"})), IsEmpty());
  EXPECT_THAT(MUST(run(inside + 1h, {"midnight", "both"})), ElementsAre("a", "b"));
  EXPECT_THAT(MUST(run(inside, {})), ElementsAre("a", "b"));
  // At minute 90 `both` doesn't hold, so the unknown name counts and is a failure.
  EXPECT_FAILS(run(inside + 1h, {"both", "unknown"}), "time interval unknown doesn't exist in config");
  EXPECT_THAT(MUST(Run(stage)), ElementsAre("a", "b"));
  // The time is needed only when there are names to check; the run before passes without it.
  EXPECT_FAILS(Run(stage, Context().With(MuteTimeIntervals, {"both"})), "missing now timestamp");
}

TEST_F(StageTest, PassesMutedAlertsThatAreResolvedAndListsThem) {
  struct MutesAll final : types::Muter {
    bool Mutes(const types::LabelSet& /*labels*/) override { return true; }
  } muter;
  const timeinterval::TimeInterval always;
  // Ends exactly at the `Now` of the context, which already counts as resolved.
  alerts.push_back(
      std::make_shared<types::Alert>(types::Alert{{.Labels = {{"alertname", "ended"}}, .EndsAt = clock.Now()}}));
  const Context ctx = Context().With(Now, clock.Now()).With(MuteTimeIntervals, {"always"});
  for (const StagePtr& stage : {NewMuteStage(muter), NewTimeMuteStage({{"always", {always}}})}) {
    const Stage::Passed passed = MUST(Exec(stage, ctx));
    EXPECT_THAT(passed.Alerts, ElementsAre(alerts.back()));
    EXPECT_THAT(*passed.Ctx.Value(ResolvedMuted), ElementsAre(alerts.back()->Fingerprint()));
  }
}

TEST_F(StageTest, WaitsForOthersAndThenTakesTheLatestReports) {
  // Gives a copy of each alert, in which only "a" has ended, at the time of asking.
  const auto latest = [&](const types::AlertPtr& alert) {
    auto now = std::make_shared<types::Alert>(*alert);
    if (alert->Name() == "a") {
      now->EndsAt = clock.Now();
    }
    return now;
  };
  const Context ctx = Context().With(Now, clock.Now()).With(Latest, latest);
  // Shared pointers compare by address, so this shows that without a wait the alerts go on as they
  // are, not as copies from `Latest`.
  EXPECT_EQ(MUST(Exec(NewWaitStage([] { return 0s; }, clock), ctx)).Alerts, alerts);

  const CancelScope scope = ctx.WithCancel();
  const StagePtr stage = NewWaitStage([] { return 15s; }, clock);
  // `Exec` blocks this thread, so another one has to move the clock. It awaits the timer first,
  // since an advance before the wait has begun wouldn't end it.
  std::thread other([&] {
    clock.AwaitTimers(1);
    clock.Advance(15s);
    // This timer belongs to the second run of the stage, which is ended by the cancellation and
    // not by time.
    clock.AwaitTimers(1);
    scope.Cancel();
  });
  const Stage::Passed passed = MUST(Exec(stage, ctx));
  // `Latest` was asked after the 15 seconds, so "a" ends at the advanced time, while `Since`
  // points back to the start of the wait.
  EXPECT_EQ(passed.Alerts[0]->EndsAt, clock.Now());
  EXPECT_EQ(passed.Ctx.Value(Others)->Since, clock.Now() - 15s);
  EXPECT_THAT(passed.Ctx.Value(Others)->Changed, ElementsAre(alerts[0]->Fingerprint()));
  EXPECT_FAILS(Run(stage, scope), ErrCanceled);
  other.join();
}

TEST_F(StageTest, WaitsForTheClusterToSettle) {
  struct Peer final : cluster::ClusterPeer {
    bool Ready() const override { return true; }
    // Answers at once, with a failure only if the context has ended.
    void WaitReady(const Context& ctx, tasks::Then then) const override { then(ctx.Check()); }
    int Position() const override { return 0; }
    std::unique_ptr<cluster::ClusterChannel> AddState(std::string_view, cluster::State&, prom::Registry&) override {
      return nullptr;
    }
  } peer;
  const CancelScope scope = Context().WithCancel();
  EXPECT_THAT(MUST(Run(NewGossipSettleStage(peer), scope)), ElementsAre("a", "b"));
  scope.Cancel();
  EXPECT_FAILS(Run(NewGossipSettleStage(peer), scope), ErrCanceled);
}

TEST(Key, IsFoundInTheContext) {
  EXPECT_FAILS(ExtractGroupKey({}), "group key missing");
  const Key key = MUST(ExtractGroupKey(Context().With(GroupKey, Key("{}:{}"))));
  EXPECT_EQ(key, "{}:{}");
  EXPECT_EQ(Key().Hash(), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
}

TEST(Integration, KeepsItsLastAttempt) {
  // A null is enough here, as this test sends nothing.
  Integration integration(nullptr, "webhook", 2);
  EXPECT_EQ(integration.String(), "webhook[2]");
  EXPECT_TRUE(integration.GetReport().Start.IsZero());
  integration.Report({Time::FromUnix(5), 2s, errors::New("refused")});
  EXPECT_EQ(integration.GetReport().Took, 2s);
  EXPECT_EQ(integration.GetReport().Failure->Text(), "refused");
}

TEST(Retryable, IsSeenThroughWrappingAndKeepsTheText) {
  static constexpr errors::Named refused{"refused"};
  // The mark sits between the error and the wrapping: it is found through `%w`, adds nothing to
  // the text and leaves `refused` itself unmarked.
  const Error failure = errors::Format("sending: %w", Retryable(refused));
  EXPECT_EQ(failure.Text(), "sending: refused");
  EXPECT_TRUE(failure.Is(refused));
  EXPECT_TRUE(IsRetryable(failure));
  EXPECT_FALSE(IsRetryable(refused));
}

}  // namespace
}  // namespace lumeris::alertmanager::notify
