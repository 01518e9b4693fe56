/*
 * Runs the sending stages as one chain against a real notification log, with a clock that the
 * tests move by hand. `Flush` advances it by a second, builds the alerts and passes them to the
 * chain through `Exec`, which blocks until the stages are done, and `Notebook` keeps what arrived.
 * The log lasts through a test, so what one flush is expected to send depends on those before it.
 * Other instances are played by flushing into the same log or by putting `Others` into the
 * context.
 */
#include "alertmanager/notify/sending_stages.h"

#include "alertmanager/nflog/notification_log.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/integration.h"
#include "alertmanager/types/muter.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::notify {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Notes the alerts that it is notified of, and fails as often as the test wants.
struct Notebook final : Notifier {
  // A failed attempt leaves `Notified` as it was and a successful one replaces it, so it shows one
  // notification and not a sum.
  Result<> Notify(const Context& /*ctx*/, const types::AlertSlice& alerts) override {
    ++Attempts;
    if (!Failures.empty()) {
      Error failure = std::move(Failures.back());
      Failures.pop_back();
      return failure;
    }
    Notified.clear();
    for (const types::AlertPtr& alert : alerts) {
      Notified.push_back(text::Format("%s %s", alert->Name(), alert->EndsAt.IsZero() ? "fires" : "ended"));
    }
    return {};
  }
  bool SendResolved() const override { return WantsResolved; }

  bool WantsResolved = false;
  int Attempts = 0;
  std::vector<Error> Failures;  ///< The last comes first.
  std::vector<std::string> Notified;
};

// Plays the integration `webhook[0]` of the receiver `team`, for one group with a repeat interval
// of 4h.
class SendingTest : public testing::Test {
 protected:
  // Firing means a zero `EndsAt`. A resolved alert ends at the moment of this call, so a test that
  // needs an earlier end makes the alert before it advances the clock.
  types::AlertPtr Alert(types::LabelSet labels, bool fires = true) const {
    return std::make_shared<types::Alert>(
        types::Alert{{.Labels = std::move(labels), .EndsAt = fires ? Time() : clock.Now()}});
  }

  // A stage may call back later and on another thread, so the outcome comes through a queue. A
  // test that has to act while the stages run must call this from a `tasks::Group`.
  Result<Stage::Passed> Exec(const StagePtr& stage, const Context& ctx, types::AlertSlice alerts) const {
    tasks::Queue<Result<Stage::Passed>> outcome(1);
    stage->Exec(ctx, log, std::move(alerts), [&](Result<Stage::Passed> passed) { outcome.Offer(std::move(passed)); });
    return MUST(outcome.Receive({}));
  }

  Result<Stage::Passed> Exec(const Context& ctx, types::AlertSlice alerts) const {
    return Exec(chain, ctx.With(GroupKey, Key("{}:{}")).With(RepeatInterval, 4h), std::move(alerts));
  }

  /// Flushes these alerts a second later, and returns what was sent. Those in `resolved` have just been resolved.
  std::vector<std::string> Flush(const std::vector<std::string>& firing, const std::vector<std::string>& resolved,
                                 types::AlertSlice others = {}) {
    clock.Advance(1s);
    // `others` come first, then the firing alerts, then the resolved ones. The expectations rely
    // on this order.
    types::AlertSlice alerts = std::move(others);
    for (const std::string& name : firing) {
      alerts.push_back(Alert({{"alertname", name}}));
    }
    for (const std::string& name : resolved) {
      alerts.push_back(Alert({{"alertname", name}}, false));
    }
    // A flush that sends nothing doesn't reach the notebook, and would otherwise return what an
    // earlier one sent.
    notebook.Notified.clear();
    EXPECT_OK(Exec({}, alerts));
    return notebook.Notified;
  }

  // Returns -1 if there is no such series, which is not the same as a counter that is still 0.
  double Count(std::string_view name) const {
    for (const prom::Family& family : registry.Gather()) {
      for (const prom::Series& series : family.Series) {
        if (family.Name == name && series.Labels.at("integration") == "webhook") {
          return series.Value;
        }
      }
    }
    return -1;
  }

  // The order matters: `metrics` refers to `registry`, and `chain` to the log, the integration,
  // the metrics and the turns. As the last member, `chain` is destroyed first.
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  Metrics metrics{registry};
  SendTurns sendTurns{8};
  const std::unique_ptr<nflog::NotificationLog> sent =
      MUST(nflog::NotificationLog::New({.Retention = 120h}, log, clock));
  const nflogpb::Receiver receiver{"team", "webhook", 0};
  Integration integration{std::make_unique<Notebook>(), "webhook", 0};
  Notebook& notebook = static_cast<Notebook&>(*integration.Notifier);
  StagePtr chain = NewMultiStage({NewDedupStage(integration, *sent, receiver, clock),
                                  NewRetryStage(integration, "team", metrics, sendTurns, clock),
                                  NewSetNotifiesStage(*sent, receiver)});
};

TEST_F(SendingTest, NotifiesOfNewAlertsAtOnceAndRepeatsOldOnes) {
  // An alert that is over before anybody was notified of it is no news, and leaves no entry in the
  // log.
  EXPECT_THAT(Flush({}, {"a"}), IsEmpty());
  EXPECT_FAILS(sent->Query(receiver, "{}:{}"), nflog::ErrEntryNotFound);

  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
  EXPECT_THAT(Flush({"a"}, {}), IsEmpty());
  EXPECT_THAT(Flush({"a", "b"}, {}), ElementsAre("a fires", "b fires"));
  EXPECT_THAT(Flush({"a"}, {"b"}), IsEmpty());
  // The last notification was at second 4, and this makes it 4h + 3s. The next flush thus comes
  // exactly 4h after it, when the interval isn't over yet, and the one after that a second later.
  // The silent flush at second 5 doesn't start the interval anew.
  clock.Advance(4h - 2s);
  EXPECT_THAT(Flush({"a"}, {"b"}), IsEmpty());
  EXPECT_THAT(Flush({"a"}, {"b"}), ElementsAre("a fires"));

  // Nobody is notified that the alerts are resolved, but the log has it, so that they are news when they fire again.
  EXPECT_THAT(Flush({}, {"a", "b"}), IsEmpty());
  EXPECT_THAT(MUST(sent->Query(receiver, "{}:{}"))->FiringAlerts, IsEmpty());
  const Time noted = MUST(sent->Query(receiver, "{}:{}"))->Timestamp;
  // The log already has both as resolved, so this flush must not write a new entry.
  EXPECT_THAT(Flush({}, {"a", "b"}), IsEmpty());
  EXPECT_EQ(MUST(sent->Query(receiver, "{}:{}"))->Timestamp, noted);
  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
}

TEST_F(SendingTest, NotifiesOfResolvedAlertsOnceIfWanted) {
  notebook.WantsResolved = true;
  EXPECT_THAT(Flush({"a", "b", "c"}, {}), ElementsAre("a fires", "b fires", "c fires"));
  // The change of `c` is the reason to send, but a notification shows the whole group, so `a` and
  // `b` are in it again.
  EXPECT_THAT(Flush({"a", "b"}, {"c"}), ElementsAre("a fires", "b fires", "c ended"));
  EXPECT_THAT(Flush({"a", "b"}, {"c"}), IsEmpty());
  // An integration is notified only once that an alert is resolved, whatever else there is to send.
  EXPECT_THAT(Flush({"a", "b", "d"}, {"c"}), ElementsAre("a fires", "b fires", "d fires"));
  EXPECT_THAT(Flush({}, {"a", "b", "c", "d"}), ElementsAre("a ended", "b ended", "d ended"));
  EXPECT_THAT(Flush({}, {"a", "b", "c", "d"}), IsEmpty());
  EXPECT_THAT(Flush({"e"}, {"a", "b", "c", "d"}), ElementsAre("e fires"));
}

/// An alert that fires again is news, also when nobody was notified that it had been resolved.
TEST_F(SendingTest, NotifiesOfAnAlertThatFiresAgainAfterItWasResolvedSilently) {
  struct : types::Muter {
    bool Mutes(const types::LabelSet& labels) override { return Muted.contains(labels.Get("alertname")); }
    std::set<std::string, std::less<>> Muted;
  } muter;
  // Muting comes before the sending stages. A resolved alert gets through it, marked in
  // `ResolvedMuted`, so the log can still learn that `a` is over.
  chain = NewMultiStage({NewMuteStage(muter), chain});
  for (const bool sendsResolved : {false, true}) {
    notebook.WantsResolved = sendsResolved;
    EXPECT_THAT(Flush({"a", "b"}, {}), ElementsAre("a fires", "b fires"));
    const Time notifiedAt = clock.Now();
    muter.Muted = {"a"};
    EXPECT_THAT(Flush({"b"}, {"a"}), IsEmpty());
    muter.Muted = {};
    // Nor is anybody notified later, if the group still has the resolved alert then.
    EXPECT_THAT(Flush({"b"}, {}, {Alert({{"alertname", "a"}}, false)}), IsEmpty());
    EXPECT_THAT(Flush({"a", "b"}, {}), ElementsAre("a fires", "b fires"));

    // `b` fires but is muted, so only `a` gets to the sending stages. The log must go on having
    // `b` as firing, or it would be news in the next flush.
    muter.Muted = {"a", "b"};
    EXPECT_THAT(Flush({"b"}, {"a"}), IsEmpty());
    muter.Muted = {};
    EXPECT_THAT(Flush({"b"}, {}), IsEmpty());
    // The repeat interval still counts from the last notification.
    clock.Advance(notifiedAt + 4h + 2s - clock.Now());
    // The last notification came 3s after `notifiedAt`. This flush, at 4h + 3s, is exactly 4h
    // later and still too early.
    EXPECT_THAT(Flush({"b"}, {}), IsEmpty());
    EXPECT_THAT(Flush({"b"}, {}), ElementsAre("b fires"));
  }
}

TEST_F(SendingTest, NotifiesOfAnAlertThatFiresAgainAfterItsResolvedReportGotLost) {
  EXPECT_THAT(Flush({"a", "b"}, {}), ElementsAre("a fires", "b fires"));
  // `b` is in neither list, as if it had left the group without a report. It no longer counts as
  // firing then, so its return is news.
  EXPECT_THAT(Flush({}, {"a"}), IsEmpty());
  EXPECT_THAT(Flush({"b"}, {}), ElementsAre("b fires"));
}

/// An integration that isn't notified of resolved alerts would never learn that the alert is over.
TEST_F(SendingTest, SendsNoAlertAsFiringThatOtherInstancesSawResolved) {
  EXPECT_THAT(Flush({"a", "b"}, {}), ElementsAre("a fires", "b fires"));
  clock.Advance(1min);
  const LeftToOthers left{.Since = clock.Now(), .Changed = {}};
  const types::AlertSlice here{Alert({{"alertname", "a"}}), Alert({{"alertname", "b"}})};
  clock.Advance(14s);
  // Plays another instance, which logs `a` as resolved 15s after `left.Since`. `here` still has
  // `a` firing, but the entry is newer than that view.
  EXPECT_THAT(Flush({"b"}, {"a"}), IsEmpty());
  ASSERT_OK(Exec(Context().With(Others, left), here));
  EXPECT_THAT(notebook.Notified, IsEmpty());
}

/// The alerts that other instances have notified of may not have reached this one yet.
TEST_F(SendingTest, LogsNoAlertAsResolvedThatOnlyOtherInstancesKnow) {
  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
  clock.Advance(1min);
  // An entry made from what this instance knows would lack `a`, and the next flush would send `a`
  // again as if it were new.
  ASSERT_OK(Exec(Context().With(Others, {.Since = clock.Now(), .Changed = {}}), {Alert({{"alertname", "b"}}, false)}));
  EXPECT_THAT(Flush({"a"}, {}), IsEmpty());
}

/// As on an instance that takes over from others, which has all alerts for some time after they were resolved.
TEST_F(SendingTest, RepeatsNoResolvedAlertFromBeforeTheLastNotification) {
  notebook.WantsResolved = true;
  Flush({"a", "b"}, {});
  clock.Advance(1s);
  // It ends at second 2, between the notification at second 1 and the flush at second 3, so it is
  // news there. After the notification at second 4, the same end is an old one.
  const types::AlertSlice resolved{Alert({{"alertname", "b"}}, false)};
  EXPECT_THAT(Flush({"a"}, {}, resolved), ElementsAre("b ended", "a fires"));
  EXPECT_THAT(Flush({"a", "c"}, {}), ElementsAre("a fires", "c fires"));
  EXPECT_THAT(Flush({"a", "c"}, {}, resolved), IsEmpty());
  // An alert that was resolved while it was being sent as firing is news.
  const types::AlertSlice resolvedMeanwhile{Alert({{"alertname", "c"}}, false)};
  // This sends `c` as firing at second 6, though `resolvedMeanwhile` ended at second 5. That end
  // is also older than the last notification, but the log has `c` as firing, and this decides.
  EXPECT_THAT(Flush({"a", "c", "d"}, {}), ElementsAre("a fires", "c fires", "d fires"));
  EXPECT_THAT(Flush({"a", "d"}, {}, resolvedMeanwhile), ElementsAre("c ended", "a fires", "d fires"));
}

/// As on an instance that has waited for the others.
TEST_F(SendingTest, LeavesChangesDuringTheWaitToOtherInstances) {
  notebook.WantsResolved = true;
  const types::AlertPtr fires = Alert({{"alertname", "a"}});
  const types::AlertPtr resolved = Alert({{"alertname", "a"}}, false);
  // Gives the context what a wait leaves there: when it began and, if `changed`, that `a` changed
  // meanwhile. One fingerprint does for both versions of `a`, as they have the same labels.
  const auto flush = [&](types::AlertSlice alerts, bool changed) {
    clock.Advance(1s);
    LeftToOthers left{.Since = clock.Now(), .Changed = {}};
    if (changed) {
      left.Changed.insert(fires->Fingerprint());
    }
    notebook.Notified.clear();
    EXPECT_OK(Exec(Context().With(Others, left), std::move(alerts)));
    return notebook.Notified;
  };
  EXPECT_THAT(flush({fires}, true), IsEmpty());
  EXPECT_THAT(flush({fires}, false), ElementsAre("a fires"));
  EXPECT_THAT(flush({resolved}, true), IsEmpty());
  // What is sent for another reason shows the alerts as they are now.
  const types::AlertPtr b = Alert({{"alertname", "b"}});
  EXPECT_THAT(flush({resolved, b}, true), ElementsAre("a ended", "b fires"));
  EXPECT_THAT(flush({fires, b}, true), IsEmpty());

  // Another instance has notified meanwhile, also of an alert that this one doesn't know yet.
  const LeftToOthers left{.Since = clock.Now(), .Changed = {}};
  // Logged a second after `left.Since`, without `a` and `b`. They would look new by the entry's
  // alerts, so its time has to tell that the group has been dealt with.
  Flush({"new"}, {});
  notebook.Notified.clear();
  EXPECT_OK(Exec(Context().With(Others, left), {fires, b}));
  EXPECT_THAT(notebook.Notified, IsEmpty());
}

/// As after a restart. Only their next reports say whether they still fire.
TEST_F(SendingTest, SendsUnconfirmedAlertsOnlyIfTheyWereSentBefore) {
  notebook.WantsResolved = true;
  const auto unconfirmed = [&](std::string name, bool fires = true) {
    auto alert = std::make_shared<types::Alert>(*Alert({{"alertname", std::move(name)}}, fires));
    alert->Unconfirmed = true;
    return alert;
  };
  Flush({"a", "b", "c"}, {});
  EXPECT_THAT(Flush({}, {}, {unconfirmed("a"), unconfirmed("b"), unconfirmed("c"), unconfirmed("new")}), IsEmpty());
  // The end of `c` is news although it is unconfirmed, because `c` was sent as firing. Nobody was
  // notified of `new`, so its end is left out.
  EXPECT_THAT(Flush({}, {}, {unconfirmed("a"), unconfirmed("b"), unconfirmed("c", false), unconfirmed("new", false)}),
              ElementsAre("a fires", "b fires", "c ended"));
  EXPECT_THAT(Flush({"d"}, {}, {unconfirmed("a"), unconfirmed("b"), unconfirmed("new")}),
              ElementsAre("a fires", "b fires", "d fires"));
  // Once `new` has been confirmed and sent, the log has it as firing. That is why it is in the
  // last notification below, though unconfirmed again.
  EXPECT_THAT(Flush({"a", "d", "new"}, {}, {unconfirmed("b")}),
              ElementsAre("b fires", "a fires", "d fires", "new fires"));

  clock.Advance(5h);
  // The interval of 4h is over, but without a confirmed alert nothing is repeated. In the next
  // flush `a` is confirmed, and takes the others along.
  EXPECT_THAT(Flush({}, {}, {unconfirmed("a"), unconfirmed("b"), unconfirmed("d"), unconfirmed("new")}), IsEmpty());
  EXPECT_THAT(Flush({"a"}, {}, {unconfirmed("b"), unconfirmed("d"), unconfirmed("new")}),
              ElementsAre("b fires", "d fires", "new fires", "a fires"));
}

TEST_F(SendingTest, AClockThatIsSetBackDelaysNoNewAlerts) {
  Flush({"a"}, {});
  testkit::ManualClock earlier;
  const StagePtr dedup = NewDedupStage(integration, *sent, receiver, earlier);
  // By the earlier clock, the entry in the log is from the future and also from after the start of
  // the wait. It must not pass for another instance's notification, or `b` would be held back.
  const Context ctx = Context().With(GroupKey, Key("{}:{}")).With(RepeatInterval, 4h).With(Others, {earlier.Now(), {}});
  EXPECT_THAT(MUST(Exec(dedup, ctx, {Alert({{"alertname", "b"}})})).Alerts, testing::SizeIs(1));
}

TEST_F(SendingTest, AClockThatWasAheadDelaysNoRepetition) {
  Flush({"a"}, {});
  testkit::ManualClock ahead;
  ahead.Advance(24h);
  const auto there = MUST(nflog::NotificationLog::New({.Retention = 120h}, log, ahead));
  ASSERT_OK(there->Log(receiver, "{}:{}", MUST(sent->Query(receiver, "{}:{}"))->FiringAlerts, {}));
  // The merged entry is dated about 24h ahead. An interval counted from there would end after some
  // 28h, but `a` has to be repeated after 4h by this clock.
  ASSERT_OK(sent->Merge(MUST(there->MarshalBinary())));
  EXPECT_THAT(Flush({"a"}, {}), IsEmpty());
  clock.Advance(4h);
  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
  // The repetition must be noted although the merged entry has a later time, or `a` would be sent
  // again here.
  EXPECT_THAT(Flush({"a"}, {}), IsEmpty());
}

TEST_F(SendingTest, NotesHashesThatInstancesCompare) {
  // The hashes are written out, not computed with `HashAlert`, so that a change of the function
  // shows. The labels are given out of order, and one name is the beginning of another.
  ASSERT_OK(Exec({}, {Alert({{"job", "api"}, {"alertname", "test"}, {"a0", "x"}, {"a", "y"}}), Alert({})}));
  EXPECT_THAT(MUST(sent->Query(receiver, "{}:{}"))->FiringAlerts, ElementsAre(0x7da8ca739194e2a4, 0xef46db3751d8e999));
}

TEST_F(SendingTest, TriesAgainWhileThatMayHelp) {
  notebook.Failures = {Retryable(errors::New("busy")), Retryable(errors::New("down")), Retryable(errors::New("down"))};
  tasks::Group group;
  // The chain needs a thread of its own, as this one has to move the clock while the chain waits.
  group.Start([this](const Context& ctx) { return Exec(ctx, {Alert({{"alertname", "a"}})}).Status(); });
  // The longest waits grow by half: 750ms, then 1125ms, then 1687.5ms, rounded up. Advancing by
  // the longest ends a shorter wait too.
  for (const Duration longestWait : {750ms, 1125ms, 1688ms}) {
    // Without this, the clock might be advanced before the stage has set its timer, which would
    // then never run out.
    clock.AwaitTimers(1);
    clock.Advance(longestWait);
  }
  ASSERT_OK(group.Wait());
  EXPECT_THAT(notebook.Notified, ElementsAre("a fires"));
  // The failures are down, down and busy. The second says the same as the first and isn't logged;
  // the third differs, so it is.
  EXPECT_THAT(log.Lines(), ElementsAre("warn Notify attempt failed, will retry later receiver=team "
                                       "integration=webhook[0] attempts=1 err=down",
                                       "warn Notify attempt failed, will retry later receiver=team "
                                       "integration=webhook[0] attempts=3 err=busy",
                                       "info Notify success receiver=team integration=webhook[0] attempts=4"));
  // Four attempts, three of them failed, make one notification that didn't fail.
  EXPECT_EQ(Count("alertmanager_notifications_total"), 1);
  EXPECT_EQ(Count("alertmanager_notifications_failed_total"), 0);
  EXPECT_EQ(Count("alertmanager_notification_requests_total"), 4);
  EXPECT_EQ(Count("alertmanager_notification_requests_failed_total"), 3);
  EXPECT_EQ(integration.GetReport().Failure, std::nullopt);
}

/// Hangs until the context ends.
struct Hanging final : Notifier {
  // Holds its thread until the context ends, so an attempt that has begun keeps its turn until
  // then.
  Result<> Notify(const Context& ctx, const types::AlertSlice& /*alerts*/) override {
    ++Asked;
    return tasks::WaitForEnd(ctx);
  }
  bool SendResolved() const override { return false; }

  std::atomic<size_t> Asked = 0;
};

TEST_F(SendingTest, AContactPointThatHangsHoldsFewThreadsAndDelaysNoOthers) {
  constexpr size_t all = 2000;
  Integration hangs(std::make_unique<Hanging>(), "webhook", 1);
  const std::atomic<size_t>& asked = static_cast<Hanging&>(*hangs.Notifier).Asked;
  const StagePtr stage = NewRetryStage(hangs, "team", metrics, sendTurns, clock);
  const CancelScope flush = Context().WithCancel();
  tasks::Queue<Result<Stage::Passed>> outcomes(all);
  for (size_t i = 0; i < all; ++i) {
    // If this call waited for the attempt to end, the loop would hang at the first one, as `flush`
    // is canceled only after it.
    stage->Exec(flush, log, {Alert({})}, [&](Result<Stage::Passed> passed) { outcomes.Offer(std::move(passed)); });
  }
  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
  EXPECT_SOON(asked.load(), testing::Ge(8));
  // On Linux, this directory has one entry for each thread of the process. A thread per call would
  // make more than 2000.
  EXPECT_LT(MUST(os::ReadDirectory("/proc/self/task")).size(), all / 2);
  flush.Cancel();
  // The callbacks refer to locals of this test, so it can't end before the last of them has run.
  for (size_t i = 0; i < all; ++i) {
    EXPECT_FAILS(MUST(outcomes.Receive({})), ErrCanceled);
  }
  // The other 1992 were canceled while they waited for a turn, and never got to `Notify`.
  EXPECT_EQ(asked, 8);
}

TEST_F(SendingTest, GivesUpWhenItsTimeIsOver) {
  const Error down = errors::New("down");
  notebook.Failures = {Retryable(down)};
  const CancelScope flush = Context().WithCancel();
  tasks::Group group;
  group.Start([&](const Context&) {
    const Result<Stage::Passed> outcome = Exec(flush, {Alert({{"alertname", "a"}})});
    // The count includes the attempt that the stage was waiting to make: `Notify` ran once, and
    // the message says 2. The last failure stays in the error, so callers can still look for it.
    EXPECT_FAILS(outcome, "team/webhook[0]: notify retry canceled after 2 attempts: down");
    EXPECT_FAILS(outcome, down);
    return Result<>();
  });
  // A timer means that the first attempt has failed and the stage waits for the next, which is
  // when the cancellation has to come.
  clock.AwaitTimers(1);
  flush.Cancel();
  ASSERT_OK(group.Wait());

  // This context has ended before the chain starts, so `Notify` isn't called, and `Attempts` stays
  // at 1.
  EXPECT_FAILS(Exec(flush, {Alert({{"alertname", "a"}})}),
               "team/webhook[0]: notify retry canceled after 1 attempts: context canceled");
  EXPECT_EQ(notebook.Attempts, 1);
  EXPECT_THAT(Flush({"a"}, {}), ElementsAre("a fires"));
}

TEST_F(SendingTest, GivesUpOnAFinalFailure) {
  // Not wrapped in `Retryable`, so the first failure is final, and no timer has to be awaited.
  notebook.Failures = {errors::New("refused")};
  const Time start = clock.Now();
  EXPECT_FAILS(Exec({}, {Alert({{"alertname", "a"}})}),
               "team/webhook[0]: notify retry canceled due to unrecoverable error after 1 attempts: refused");
  EXPECT_EQ(Count("alertmanager_notifications_failed_total"), 1);
  EXPECT_EQ(integration.GetReport().Start, start);
  // The report has the notifier's own error, without the receiver and the attempts that the
  // outcome adds.
  EXPECT_EQ(integration.GetReport().Failure->Text(), "refused");
  EXPECT_FAILS(sent->Query(receiver, "{}:{}"), nflog::ErrEntryNotFound);
}

TEST_F(SendingTest, SaysWhatTheContextLacks) {
  // There must be an alert, as a chain without any ends before its first stage and would report
  // nothing missing.
  const types::AlertSlice alerts{Alert({})};
  Context ctx;
  EXPECT_FAILS(Exec(chain, ctx, alerts), "group key missing");
  ctx = ctx.With(GroupKey, Key("{}:{}"));
  EXPECT_FAILS(Exec(chain, ctx, alerts), "repeat interval missing");
  // Runs by itself, because in the chain an earlier failure would keep it from being reached.
  const StagePtr last = NewSetNotifiesStage(*sent, receiver);
  EXPECT_FAILS(Exec(last, ctx, alerts), "firing alerts missing");
  EXPECT_FAILS(Exec(last, ctx.With(FiringAlerts, {}), alerts), "resolved alerts missing");
}

}  // namespace
}  // namespace lumeris::alertmanager::notify
