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
#include "base/tasks/wait.h"

namespace lumeris::alertmanager::notify {
namespace {

using types::AlertSlice;

/// Hashes an alert's labels. The log keeps it and instances compare it, so it can't change.
uint64_t HashAlert(const types::Alert& alert, std::string& buffer) {
  buffer.clear();
  for (const auto& [name, value] : alert.Labels) {
    buffer += name;
    buffer += '\xff';
    buffer += value;
    buffer += '\xff';
  }
  return crypto::XxHash64(buffer);
}

/// What an integration was told last of a group, as the log has it. Alerts are given by their hashes.
class LastNotification {
 public:
  explicit LastNotification(const nflogpb::Entry& entry)
      : Sent(entry.Timestamp),
        firing(entry.FiringAlerts.begin(), entry.FiringAlerts.end()),
        resolved(entry.ResolvedAlerts.begin(), entry.ResolvedAlerts.end()) {}

  bool AnyFired() const { return !firing.empty(); }
  bool Fired(uint64_t alert) const { return firing.contains(alert); }

  /// An older end that it doesn't name was told before it.
  bool KnowsEnd(uint64_t alert, const Time& end) const {
    return !firing.contains(alert) && (end <= Sent || resolved.contains(alert));
  }

  const Time Sent;  ///< The zero time if there was none.

 private:
  const std::unordered_set<uint64_t> firing;
  const std::unordered_set<uint64_t> resolved;
};

class DedupStage final : public Stage {
 public:
  DedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
             tasks::Clock& clock)
      : integration(integration), log(log), receiver(std::move(receiver)), clock(clock) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    const Key groupKey = TRY(ExtractGroupKey(ctx));
    const Duration repeatInterval = *TRY(Need(ctx, RepeatInterval, "repeat interval"));
    const LastNotification last(*log.Query(receiver, groupKey).Or(std::make_shared<const nflogpb::Entry>()));
    const Time now = clock.Now();
    const LeftToOthers* others = ctx.Value(Others);
    // Whoever has told of the group since then has told of all that there was. What seems to come from the future says
    // only that a clock was wrong.
    if (others != nullptr && last.Sent > others->Since && last.Sent <= now) {
      return Passed{ctx, {}};
    }

    const bool wantsEnds = integration.Notifier->SendResolved();
    AlertSlice told;
    std::vector<uint64_t> firing;
    std::vector<uint64_t> resolved;
    bool anyFires = false;
    bool hasNews = false;
    std::string buffer;
    for (types::AlertPtr& alert : alerts) {
      const uint64_t hash = HashAlert(*alert, buffer);
      const bool fires = !alert->ResolvedAt(now);
      const bool isNews = fires ? !last.Fired(hash) : wantsEnds && !last.KnowsEnd(hash, alert->EndsAt);
      if (others != nullptr && others->Turned.contains(alert->Fingerprint())) {
        anyFires |= last.Fired(hash);  // It counts as they told it last, for they wait less.
      } else {
        anyFires |= fires;
        hasNews |= isNews;
      }
      (fires ? firing : resolved).push_back(hash);
      if (fires || isNews) {
        told.push_back(std::move(alert));
      }
    }
    const bool isDue = anyFires ? hasNews || last.Sent < now - repeatInterval : last.AnyFired();
    if (!isDue) {
      return Passed{ctx, {}};
    }
    if (told.empty()) {
      // Nobody needs to hear of it, but the log must learn that nothing fires any more.
      TRY(log.Log(receiver, groupKey, firing, resolved));
    }
    return Passed{ctx.With(FiringAlerts, std::move(firing)).With(ResolvedAlerts, std::move(resolved)), std::move(told)};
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
  Duration Next() {
    const Duration wait = std::chrono::duration_cast<Duration>(interval * (0.5 + crypto::RandomFraction()));
    interval = std::min<Duration>(interval * 3 / 2, 1min);
    return wait;
  }

 private:
  Duration interval = 500ms;
};

class RetryStage final : public Stage {
 public:
  RetryStage(Integration& integration, std::string groupName, Metrics& metrics, tasks::Clock& clock)
      : integration(integration), groupName(std::move(groupName)), metrics(metrics), clock(clock) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    metrics.NumNotifications.With({integration.Name}).Inc();
    const Result<> sent = Send(ctx, logger, alerts);
    if (!sent) {
      metrics.NumTotalFailedNotifications.With({integration.Name}).Inc();
      return sent.Err();
    }
    return Passed{ctx, std::move(alerts)};
  }

 private:
  Result<> Send(const Context& ctx, const logging::Logger& logger, const AlertSlice& alerts) const {
    BackOff backOff;
    Instant due = clock.Monotonic();
    std::optional<Error> previous;
    for (int attempts = 1;; ++attempts) {
      if (const Result<> waited = SleepUntil(ctx, due); !waited) {
        return errors::Format("%s/%s: notify retry canceled after %d attempts: %w", groupName, integration.String(),
                              attempts, previous.value_or(waited.Err()));
      }
      due = clock.Monotonic() + backOff.Next();
      const Result<> outcome = Attempt(ctx, alerts);
      if (outcome) {
        logger.Log(attempts == 1 ? logging::Level::Debug : logging::Level::Info, "Notify success", "receiver",
                   groupName, "integration", integration.String(), "attempts", attempts);
        return {};
      }
      const Error& failure = outcome.Err();
      if (!IsRetryable(failure)) {
        return errors::Format("%s/%s: notify retry canceled due to unrecoverable error after %d attempts: %w",
                              groupName, integration.String(), attempts, failure);
      }
      if (!ctx.IsDone() && (!previous || previous->Text() != failure.Text())) {
        logger.Warn("Notify attempt failed, will retry later", "receiver", groupName, "integration",
                    integration.String(), "attempts", attempts, "err", failure);
      }
      previous = failure;
    }
  }

  Result<> SleepUntil(const Context& ctx, Instant due) const {
    const Duration wait = due - clock.Monotonic();
    return wait > 0s ? tasks::Sleep(Waiting(ctx).Ctx(), clock, wait) : ctx.Check();
  }

  Result<> Attempt(const Context& ctx, const AlertSlice& alerts) const {
    const Time began = clock.Now();
    const Instant start = clock.Monotonic();
    Result<> outcome = integration.Notifier->Notify(ctx, alerts);
    const Duration took = clock.Since(start);
    metrics.NotificationLatencySeconds.With({integration.Name}).Observe(took / 1.0s);
    metrics.NumNotificationRequestsTotal.With({integration.Name}).Inc();
    integration.Report({began, took, outcome ? std::nullopt : std::optional(outcome.Err())});
    if (!outcome) {
      metrics.NumNotificationRequestsFailedTotal.With({integration.Name}).Inc();
    }
    return outcome;
  }

  Integration& integration;
  const std::string groupName;
  Metrics& metrics;
  tasks::Clock& clock;
};

class SetNotifiesStage final : public Stage {
 public:
  SetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver) : log(log), receiver(std::move(receiver)) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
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
  for (const std::string_view integration :
       {"email", "pagerduty", "wechat", "pushover", "slack", "opsgenie", "webhook", "victorops", "sns", "telegram"}) {
    NumNotifications.With({integration});
    NumTotalFailedNotifications.With({integration});
    NumNotificationRequestsTotal.With({integration});
    NumNotificationRequestsFailedTotal.With({integration});
    NotificationLatencySeconds.With({integration});
  }
}

StagePtr NewDedupStage(const Integration& integration, nflog::NotificationLog& log, nflogpb::Receiver receiver,
                       tasks::Clock& clock) {
  return std::make_shared<DedupStage>(integration, log, std::move(receiver), clock);
}

StagePtr NewRetryStage(Integration& integration, std::string groupName, Metrics& metrics, tasks::Clock& clock) {
  return std::make_shared<RetryStage>(integration, std::move(groupName), metrics, clock);
}

StagePtr NewSetNotifiesStage(nflog::NotificationLog& log, nflogpb::Receiver receiver) {
  return std::make_shared<SetNotifiesStage>(log, std::move(receiver));
}

}  // namespace lumeris::alertmanager::notify
