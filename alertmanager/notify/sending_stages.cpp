/*
 * Decides whether a group has to be notified of, sends the notification to one integration, and
 * notes it in the log. The dedup stage compares the alerts by their hashes with the log's last
 * entry, and puts the new lists of hashes into the context. The stage that writes the log takes
 * them from there, so it fails if the dedup stage hasn't found the notification due before it. The
 * retry stage hands its alerts on after a success and an error otherwise; placed between the two,
 * it keeps a failed notification out of the log, so that its alerts are still news at the next
 * flush.
 */
#include "alertmanager/notify/sending_stages.h"

#include <algorithm>
#include <unordered_set>

#include "alertmanager/nflog/notification_log.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/integration.h"
#include "base/crypto/random.h"
#include "base/crypto/xxhash.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"
#include "base/tasks/then.h"

namespace lumeris::alertmanager::notify {
namespace {

using types::AlertSlice;

/// The last notification of a group to an integration, as the log has it. Alerts are given by their hashes.
class LastNotification {
 public:
  // An empty entry stands for a group that isn't in the log: then whatever fires is news.
  explicit LastNotification(const nflogpb::Entry& entry)
      : Sent(entry.Timestamp),
        firing(entry.FiringAlerts.begin(), entry.FiringAlerts.end()),
        resolved(entry.ResolvedAlerts.begin(), entry.ResolvedAlerts.end()) {}

  bool AnyFired() const { return !firing.empty(); }
  bool Fired(uint64_t alert) const { return firing.contains(alert); }
  std::vector<uint64_t> Firing() const { return {firing.begin(), firing.end()}; }

  /// Also true of an alert that was resolved before this notification and isn't in it: an earlier one has said so.
  bool KnowsResolved(uint64_t alert, const Time& end) const {
    // If the last notification was sent at 10:00 and doesn't have the alert, an end at 9:50 is
    // known and one at 10:05 is news. An alert that it has as firing is not known to be resolved,
    // whatever its end.
    return !firing.contains(alert) && (end <= Sent || resolved.contains(alert));
  }
  /// Whether others saw the alert resolved, though it still fires as far as this instance knows.
  bool WasResolvedElsewhere(uint64_t alert, const Time& start) const {
    // An alert that started after the notification fires anew, and the old resolution says nothing
    // about it.
    return resolved.contains(alert) && start <= Sent;
  }

  const Time Sent;  ///< The zero time if there was none.

 private:
  const std::unordered_set<uint64_t> firing;
  const std::unordered_set<uint64_t> resolved;
};

// Lets a flush pass only if it has news or the last notification must be repeated. On the way it
// corrects the log where alerts were resolved and nobody will be told.
class DedupStage final : public QuickStage {
 public:
  DedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
             tasks::Clock& clock)
      : integration(integration), log(log), receiver(std::move(receiver)), clock(clock) {}

  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    const Key groupKey = TRY(ExtractGroupKey(ctx));
    const Duration repeatInterval = *TRY(Need(ctx, RepeatInterval, "repeat interval"));
    const LastNotification last(*log.Query(receiver, groupKey).Or(std::make_shared<const nflogpb::Entry>()));
    const Time now = clock.Now();
    const LeftToOthers* others = ctx.Value(Others);
    // The log gives a time in the future if the clock of the instance that sent was ahead. Such a
    // time can't be compared with the start of the wait or of an alert, so the checks for other
    // instances are left out.
    const bool wasClockWrong = last.Sent > now;
    // An instance that has notified of the group since then has notified of all its alerts.
    if (others != nullptr && last.Sent > others->Since && !wasClockWrong) {
      return Passed{ctx, {}};
    }

    const bool sendsResolved = integration.Notifier->SendResolved();
    const std::set<types::Fingerprint>* muted = ctx.Value(ResolvedMuted);
    AlertSlice toSend;
    std::vector<uint64_t> firing;
    std::vector<uint64_t> resolved;
    std::vector<uint64_t> resolvedUnnotified;
    bool anyFires = false;
    bool anyGoesOn = false;
    bool hasNews = false;
    std::string buffer;
    for (types::AlertPtr& alert : alerts) {
      // The buffer is shared by the alerts of the loop to save allocations.
      const uint64_t hash = HashAlert(alert->Labels, buffer);
      if (alert->Unconfirmed && !last.Fired(hash)) {
        continue;  // Only a confirmed report can be news.
      }
      // A muted alert counts as resolved below, and isn't sent.
      const bool isMuted = muted != nullptr && muted->contains(alert->Fingerprint());
      const bool wasResolvedElsewhere =
          others != nullptr && !wasClockWrong && last.WasResolvedElsewhere(hash, alert->StartsAt);
      const bool fires = !isMuted && !wasResolvedElsewhere && !alert->ResolvedAt(now);
      const bool mayNotify = fires || (sendsResolved && !isMuted);
      // If the last notification had 1 firing, and now 1 is resolved and 2 fires, both are news.
      // If 1 just goes on firing, it is none.
      const bool isNews = fires ? !last.Fired(hash) : !last.KnowsResolved(hash, alert->EndsAt);
      // Such an alert gives no reason to send, neither as news nor for a repetition. If another
      // alert makes the notification due, it is still sent along.
      if (others != nullptr && others->Changed.contains(alert->Fingerprint())) {
        anyFires |= last.Fired(hash);  // As in the last notification: instances that wait less send the change.
      } else if (mayNotify) {
        anyFires |= fires;
        // An unconfirmed alert keeps the group firing, but can't cause a repetition by itself.
        anyGoesOn |= fires && !alert->Unconfirmed;
        hasNews |= isNews;
      } else if (last.Fired(hash)) {
        // The last notification has it as firing, and now it is muted or the integration doesn't
        // send resolved alerts. The log must learn of it in another way than by a notification.
        resolvedUnnotified.push_back(hash);
      }
      (fires ? firing : resolved).push_back(hash);
      // A resolved alert that is no news stays in the list of hashes but isn't sent again. This
      // must be the last use of `alert` in the loop, which is moved from here.
      if (mayNotify && (fires || isNews)) {
        toSend.push_back(std::move(alert));
      }
    }
    if (toSend.empty() && !anyFires && muted == nullptr && others == nullptr) {
      resolvedUnnotified = last.Firing();  // Also those that this server doesn't know any more, as after a restart.
    }
    // With a last time of 10:05 while it is 10:00, the entry gets an expiry counted from 10:00.
    // The next query works out its time from that expiry while the stamp is still in the future.
    if (!resolvedUnnotified.empty() || wasClockWrong) {
      // The log must have the resolved alerts, or they would be no news when they fire again, and the right time, from
      // which the repeat interval counts.
      TRY(log.LogResolved(receiver, groupKey, last.Sent, resolvedUnnotified));
    }
    // With an interval of 4h and a notification at 8:00, nothing is repeated at 12:00 sharp, but
    // right after it.
    const bool mustRepeat = anyGoesOn && last.Sent < now - repeatInterval;
    // When nothing fires any more, this is worth telling only if the last notification had
    // something firing. Alerts that came and went between two flushes are passed over.
    const bool isDue = anyFires ? hasNews || mustRepeat : last.AnyFired();
    if (!isDue) {
      return Passed{ctx, {}};
    }
    // Only a notification that is due carries the hashes in its context.
    return Passed{ctx.With(FiringAlerts, std::move(firing)).With(ResolvedAlerts, std::move(resolved)),
                  std::move(toSend)};
  }

 private:
  const Integration& integration;
  nflog::NotificationLog& log;
  const nflogpb::Receiver receiver;
  tasks::Clock& clock;
};

/// Waits that grow from attempt to attempt, with some chance in them so that many senders don't strike at once.
class BackOff {
 public:
  // With a random fraction from 0 to 1, the first wait is between 250 and 750 ms. The interval
  // then grows by half each time, to 750 ms, 1125 ms and so on up to a minute. Chance is applied
  // after that limit, so a wait can reach 90 seconds.
  Duration Next() {
    const Duration wait = std::chrono::duration_cast<Duration>(interval * (0.5 + crypto::RandomFraction()));
    interval = std::min<Duration>(interval * 3 / 2, 1min);
    return wait;
  }

 private:
  Duration interval = 500ms;
};

// Sends until it succeeds, the failure is final or the context ends. It works with callbacks and
// blocks no thread between attempts, so `Exec` may return long before `next` is called.
class RetryStage final : public Stage {
 public:
  RetryStage(Integration& integration, std::string groupName, Metrics& metrics, SendTurns& sendTurns,
             tasks::Clock& clock)
      : integration(integration),
        groupName(std::move(groupName)),
        metrics(metrics),
        sendTurns(sendTurns),
        clock(clock) {}

  void Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts, Next next) const override {
    // Counted once for each notification, while `Attempt` counts every request.
    metrics.NumNotifications.With({integration.Name}).Inc();
    Try(std::make_unique<Sending>(Passed{ctx, std::move(alerts)}, logger, std::move(next)));
  }

 private:
  // What one notification carries from attempt to attempt. It has a single owner, which is the
  // callback that runs next. The logger is only referred to, and so must outlive the last attempt,
  // not just `Exec`.
  struct Sending {
    Stage::Passed Passed;
    const logging::Logger& Logger;
    Stage::Next Next;
    notify::BackOff BackOff{};
    int Attempts = 0;
    std::optional<Error> Failure{};
  };

  void Try(std::unique_ptr<Sending> sending) const {
    // A copy, for `sending` is moved into the callback within the same call, and the order in
    // which arguments are evaluated isn't fixed.
    const Context ctx = sending->Passed.Ctx;
    sendTurns.Take(ctx, &integration, [this, sending = std::move(sending)](Result<SendTurns::Turn> turn) mutable {
      // Counted before looking at the turn, so the number in the error includes a round that got
      // none.
      ++sending->Attempts;
      if (!turn) {
        // The failure of the last attempt says more than the reason why there was no further turn.
        return GiveUp(*sending, "", sending->Failure.value_or(turn.Err()));
      }
      // The wait counts from the start of the attempt. If it is 600 ms and the attempt takes 400,
      // only 200 are left to sleep.
      const Instant due = clock.Monotonic() + sending->BackOff.Next();
      const Result<> outcome = Attempt(sending->Passed);
      // Given back before anything else happens, so that neither the next stages nor the sleep
      // keep others from sending.
      turn->reset();
      if (outcome) {
        sending->Logger.Log(sending->Attempts == 1 ? logging::Level::Debug : logging::Level::Info, "Notify success",
                            "receiver", groupName, "integration", integration.String(), "attempts", sending->Attempts);
        return sending->Next(std::move(sending->Passed));
      }
      if (!IsRetryable(outcome.Err())) {
        return GiveUp(*sending, " due to unrecoverable error", outcome.Err());
      }
      TryAgain(std::move(sending), outcome.Err(), due);
    });
  }

  void TryAgain(std::unique_ptr<Sending> sending, const Error& failure, Instant due) const {
    const Context ctx = sending->Passed.Ctx;
    // A failure that repeats itself is logged once, until its text changes. Once the context is
    // done there will be no retry to announce, and the failure goes into the final error.
    if (!ctx.IsDone() && (!sending->Failure || sending->Failure->Text() != failure.Text())) {
      sending->Logger.Warn("Notify attempt failed, will retry later", "receiver", groupName, "integration",
                           integration.String(), "attempts", sending->Attempts, "err", failure);
    }
    sending->Failure = failure;
    // Zero or less if the attempt took longer than the wait.
    tasks::SleepThen(ctx, clock, due - clock.Monotonic(),
                     [this, sending = std::move(sending)](const Result<>&) mutable {
                       Try(std::move(sending));  // Which finds out whether there is time left.
                     });
  }

  // Ends the notification with an error such as "team/email[0]: notify retry canceled due to
  // unrecoverable error after 1 attempts: ...". The cause is wrapped, so callers can still examine
  // it.
  void GiveUp(Sending& sending, std::string_view why, const Error& failure) const {
    metrics.NumTotalFailedNotifications.With({integration.Name}).Inc();
    sending.Next(errors::Format("%s/%s: notify retry canceled%s after %d attempts: %w", groupName, integration.String(),
                                why, sending.Attempts, failure));
  }

  Result<> Attempt(const Passed& toSend) const {
    const Context* ctx = toSend.Ctx.Value(ForContactPoints);
    const Time began = clock.Now();
    // The time of day is for the report. The duration is measured by the monotonic clock, which
    // doesn't jump when the time is set.
    const Instant start = clock.Monotonic();
    Result<> outcome = integration.Notifier->Notify(ctx != nullptr ? *ctx : toSend.Ctx, toSend.Alerts);
    const Duration took = clock.Since(start);
    metrics.NotificationLatencySeconds.With({integration.Name}).Observe(took / 1.0s);
    metrics.NumNotificationRequestsTotal.With({integration.Name}).Inc();
    // Replaces the report of the attempt before, so a failure shows even while a retry is pending.
    integration.Report({began, took, outcome ? std::nullopt : std::optional(outcome.Err())});
    if (!outcome) {
      metrics.NumNotificationRequestsFailedTotal.With({integration.Name}).Inc();
    }
    return outcome;
  }

  Integration& integration;
  const std::string groupName;
  Metrics& metrics;
  SendTurns& sendTurns;
  tasks::Clock& clock;
};

// Writes the hashes that the dedup stage has put into the context to the log, from where the other
// instances get them. If that fails, so does the stage, though the notification may already be
// out.
class SetNotifiesStage final : public QuickStage {
 public:
  SetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver) : log(log), receiver(std::move(receiver)) {}

  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    const Key groupKey = TRY(ExtractGroupKey(ctx));
    const std::vector<uint64_t>* firing = TRY(Need(ctx, FiringAlerts, "firing alerts"));
    const std::vector<uint64_t>* resolved = TRY(Need(ctx, ResolvedAlerts, "resolved alerts"));
    TRY(log.Log(receiver, groupKey, *firing, *resolved));
    return Passed{ctx, std::move(alerts)};
  }

 private:
  nflog::NotificationLog& log;
  const nflogpb::Receiver receiver;
};

}  // namespace

// The byte 0xff doesn't occur in UTF-8, so it keeps a label "ab" with value "c" apart from a label
// "a" with value "bc". The hashes are stored in the log and compared between instances: with any
// change to this form, alerts that go on firing would look new.
uint64_t HashAlert(const types::LabelSet& labels, std::string& buffer) {
  buffer.clear();
  for (const auto& [name, value] : labels) {
    buffer += name;
    buffer += '\xff';
    buffer += value;
    buffer += '\xff';
  }
  return crypto::XxHash64(buffer);
}

Metrics::Metrics(prom::Registry& registry)
    : NumNotifications(registry.AddVec<prom::Counter>(
          {.Name = "alertmanager_notifications_total", .Help = "The total number of attempted notifications."},
          {"integration"})),
      NumTotalFailedNotifications(registry.AddVec<prom::Counter>(
          {.Name = "alertmanager_notifications_failed_total", .Help = "The total number of failed notifications."},
          {"integration"})),
      NumNotificationRequestsTotal(
          registry.AddVec<prom::Counter>({.Name = "alertmanager_notification_requests_total",
                                          .Help = "The total number of attempted notification requests."},
                                         {"integration"})),
      NumNotificationRequestsFailedTotal(
          registry.AddVec<prom::Counter>({.Name = "alertmanager_notification_requests_failed_total",
                                          .Help = "The total number of failed notification requests."},
                                         {"integration"})),
      NotificationLatencySeconds(registry.AddVec<prom::Histogram>({.Name = "alertmanager_notification_latency_seconds",
                                                                   .Help = "The latency of notifications in seconds.",
                                                                   .Buckets = {1, 5, 10, 15, 20}},
                                                                  {"integration"})) {
  // Creates the series in advance, so that they read 0 before the first notification instead of
  // being absent. An integration that isn't listed gets its series when it is first used.
  for (const std::string_view integration :
       {"email", "pagerduty", "wechat", "pushover", "slack", "opsgenie", "webhook", "victorops", "sns", "telegram"}) {
    NumNotifications.With({integration});
    NumTotalFailedNotifications.With({integration});
    NumNotificationRequestsTotal.With({integration});
    NumNotificationRequestsFailedTotal.With({integration});
    NotificationLatencySeconds.With({integration});
  }
}

// The stage keeps references to the integration, the log and the clock, which must outlive it.
StagePtr NewDedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
                       tasks::Clock& clock) {
  return std::make_shared<DedupStage>(integration, log, std::move(receiver), clock);
}

// Here too all but the name is kept by reference, and callbacks that are still pending use the
// stage itself: it must live until they have run.
StagePtr NewRetryStage(Integration& integration, std::string groupName, Metrics& metrics, SendTurns& sendTurns,
                       tasks::Clock& clock) {
  return std::make_shared<RetryStage>(integration, std::move(groupName), metrics, sendTurns, clock);
}

StagePtr NewSetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver) {
  return std::make_shared<SetNotifiesStage>(log, std::move(receiver));
}

}  // namespace lumeris::alertmanager::notify
