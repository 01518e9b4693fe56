/*
 * Decides when a channel sends, makes the notifier that fits a channel's type, and sends through
 * it with logs and counters. `NotifierBase` copies what it needs from the channel once, and
 * `ShouldNotify` weighs the change of state against the stored state of the last message.
 * `InitNotifier` picks the factory by type, and factories may call `GetDecryptedValue` for their
 * secrets. `SendNotification` doesn't ask `ShouldNotify`, so a caller that cares must do so first.
 */
#include "pkg/services/alerting/notifier.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/alert_notification.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/eval_context.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting {
namespace {

using models::AlertStateType;

/// While a message is on its way for less than this, nobody else sends one.
constexpr Duration ClaimTime = 60s;

// A channel without the setting gets images; a value that is there decides for itself.
bool WantsImage(const simplejson::Json& settings) {
  const std::optional<simplejson::Json> upload = settings.CheckGet("uploadImage");
  return !upload || upload->MustBool();
}

/// Changes that nobody needs to hear of.
bool IsQuiet(const AlertStateType& before, const AlertStateType& now) {
  // Going between OK and pending is quiet both ways, and so is a first result of either. From
  // alerting to OK is not in the list, so a recovery gets its message.
  const bool isPending = now == models::AlertStatePending;
  const bool isOK = now == models::AlertStateOK;
  return (before == models::AlertStateUnknown && (isOK || isPending)) ||
         (before == models::AlertStateNoData && isPending) || (before == models::AlertStatePending && isOK) ||
         (before == models::AlertStateOK && isPending);
}

}  // namespace

NotifierBase::NotifierBase(const models::AlertNotification& channel, const NotifierServices& services)
    : Name(channel.Name),
      Type(channel.Type),
      UID(channel.Uid),
      IsDefault(channel.IsDefault),
      UploadImage(WantsImage(channel.Settings)),
      SendReminder(channel.SendReminder),
      DisableResolveMessage(channel.DisableResolveMessage),
      Frequency(channel.Frequency),
      Services(services),
      Log(log::New("alerting.notifier." + text::AsciiLower(channel.Type)).New("channel", channel.Name)) {}

// An unchanged state passes only as a reminder that is due, and not for OK or pending. What is
// left, changed or not, must then also be no quiet change, not already on its way, and no recovery
// that the channel has turned off.
bool Notifier::ShouldNotify(const EvalContext& evaluation, const AlertNotificationState& state) const {
  const AlertStateType& before = evaluation.PrevAlertState;
  const AlertStateType& now = evaluation.Rule.State;
  const Time clock = Services.Clock.Now();
  const Time updated = Time::FromUnix(state.UpdatedAt);
  // Up to 60 seconds ahead counts as ordinary drift between servers. With the clock at 1000, an
  // update at 1100 is ahead and holds nothing back, while one at 1050 still counts.
  const bool wasAhead = updated > clock + ClaimTime;  // The clock, which has been put right since.
  if (before == now) {
    // Zero means that no time is stored, so a reminder is due at once. Otherwise, with an update
    // at 1000 and a frequency of 300 seconds, it is due from 1300 on.
    const bool isDue = state.UpdatedAt == 0 || wasAhead || updated + Frequency <= clock;
    if (!SendReminder || !isDue || now == models::AlertStateOK || now == models::AlertStatePending) {
      return false;
    }
  }
  // A claim made at 1000 blocks others until 1060. After that it lapses, so a sender that stopped
  // halfway can't silence the channel for good.
  const bool isBeingSent = state.State == AlertNotificationStatePending && !wasAhead && clock < updated + ClaimTime;
  const bool isSuppressed = now == models::AlertStateOK && DisableResolveMessage;
  return !IsQuiet(before, now) && !isBeingSent && !isSuppressed;
}

std::vector<NotifierPlugin> NotifierRegistry::GetNotifiers() const {
  std::vector<NotifierPlugin> plugins;
  for (const NotifierKind& kind : kinds) {
    plugins.push_back(kind.Plugin);
  }
  return plugins;
}

// The first kind with the channel's type wins, so a type should be listed once. The match is
// exact, including case.
Result<std::unique_ptr<Notifier>> NotifierRegistry::InitNotifier(const Context& ctx,
                                                                 const models::AlertNotification& channel) const {
  for (const NotifierKind& kind : kinds) {
    if (kind.Plugin.Type == channel.Type) {
      return kind.Factory(ctx, channel, services);
    }
  }
  return errors::Format("unsupported notification type %q", channel.Type);
}

Result<> SendNotification(const Context& ctx, Notifier& notifier, const EvalContext& evaluation,
                          const lumeris::metrics::Catalogue& metrics) {
  static const log::Logger logger = log::New("alerting.notifier");
  logger.Debug("Sending notification", "type", notifier.Type, "uid", notifier.UID, "isDefault", notifier.IsDefault);
  // Counts the attempt before its outcome is known, so a failed message is in both counters.
  metrics.AlertingNotificationSent.With({notifier.Type}).Inc();
  Result<> sent = notifier.Notify(ctx, evaluation);
  if (!sent) {
    logger.Error("failed to send notification", "uid", notifier.UID, "error", sent.Err());
    metrics.AlertingNotificationFailed.With({notifier.Type}).Inc();
  }
  return sent;
}

// The plain setting is handed over as the fallback, which keeps channels working whose secret is
// stored among the ordinary settings.
std::string GetDecryptedValue(const Context& ctx, const models::AlertNotification& channel, const std::string& key,
                              const NotifierServices& services) {
  return services.Encryption.GetDecryptedValue(ctx, channel.SecureSettings, key, channel.Settings.Get(key).MustString(),
                                               services.Cfg.SecretKey);
}

}  // namespace lumeris::alerting
