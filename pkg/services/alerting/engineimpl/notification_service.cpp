/*
 * Tells a rule's channels the outcome of an evaluation. `SendIfNeeded` first gathers the channels
 * that want a message, each with its notifier and its stored state. If one of them wants a
 * picture, the panel is rendered and uploaded once for all, then the templates are filled in, and
 * a `Send` is started for each channel. Images and template fields must be in the evaluation
 * before the first send starts, because the sends run side by side and share it. The state's
 * version, read while gathering, is what `Send` later uses to claim the notification.
 */
#include "pkg/services/alerting/engineimpl/notification_service.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/text/unicode.h"
#include "pkg/components/imguploader/imguploader.h"
#include "pkg/models/errors.h"
#include "pkg/services/alerting/engineimpl/evaluation.h"
#include "pkg/services/alerting/notifier.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/rendering/renderer.h"
#include "pkg/setting/cfg.h"

namespace lumeris::alerting {
namespace {

// Limits the last attempt in `Send`, which no longer has the caller's deadline.
constexpr Duration NotingTimeout = 5s;

/// Whoever changes or deletes a channel isn't told which rules name it. `found` has the rule's existing channels.
void WarnOfMissingChannels(const log::Logger& logger, const Rule& rule,
                           const std::vector<models::AlertNotification>& found) {
  // Generic because a rule names channels by number or by uid.
  const auto warn = [&](const auto& channel) {
    logger.Warn("Alert names a notification channel that does not exist", "ruleId", rule.ID, "alert", rule.Name,
                "notifier", channel);
  };
  for (const int64_t id : rule.NotificationIDs) {
    if (std::ranges::find(found, id, &models::AlertNotification::Id) == found.end()) {
      warn(id);
    }
  }
  // With an exact comparison, a rule naming "Ops" would cause a warning although the store had
  // found the channel "ops".
  for (const std::string& uid : rule.Notifications) {
    // MySQL ignores case.
    const auto isIt = [&](const models::AlertNotification& channel) { return text::EqualFold(channel.Uid, uid); };
    if (std::ranges::none_of(found, isIt)) {
      warn(uid);
    }
  }
}

}  // namespace

Result<> NotificationService::SendIfNeeded(const Context& ctx, EvalContext& evaluation) const {
  const std::vector<Needed> needed = TRY(GetNeededNotifiers(ctx, evaluation));
  // Leaving here saves rendering a picture that nobody would get.
  if (needed.empty()) {
    return {};
  }
  if (std::ranges::any_of(needed, [](const Needed& one) { return one.Notifier->UploadImage; })) {
    // A failure here doesn't stop the messages. They go out with whatever image fields were set
    // before it.
    if (const Result<> made = RenderAndUploadImage(ctx, evaluation); !made) {
      logger.Error("Failed to render and upload alert panel image.", "ruleId", evaluation.Rule.ID, "error", made.Err());
    }
  }
  EvaluateNotificationTemplateFields(evaluation);
  // From here on the channels share the evaluation. If this fails, those that want the rule's address ask again.
  evaluation.GetDashboardUID(ctx).Ignore();
  tasks::Group sends(ctx, tasks::Group::OnFailure::KeepGoing);
  for (const Needed& one : needed) {
    // The task refers to `needed` and the evaluation instead of copying them, so neither may go
    // away or be changed before `Wait` has returned.
    sends.Start([&](const Context& sending) -> Result<> {
      if (const Result<> sent = Send(sending, evaluation, one); !sent) {
        logger.Error("failed to send notification", "uid", one.Notifier->UID, "error", sent.Err());
      }
      // The error ends here, after being logged, so one channel's failure isn't reported as a
      // failure of the whole.
      return {};
    });
  }
  return sends.Wait();
}

// Fails just when the channels can't be read. A channel whose notifier or state can't be had is
// logged and left out, and the others are still notified.
Result<std::vector<NotificationService::Needed>> NotificationService::GetNeededNotifiers(
    const Context& ctx, const EvalContext& evaluation) const {
  const Rule& rule = evaluation.Rule;
  const Result<std::vector<models::AlertNotification>> channels =
      dependencies.Channels.GetAlertNotificationsToSend(ctx, rule.OrgID, rule.Notifications, rule.NotificationIDs);
  if (!channels) {
    logger.Error("Failed to get alert notifiers", "error", channels.Err());
    return channels.Err();
  }
  // This runs for unchanged states too. Without the condition, a missing channel would be logged
  // at each evaluation.
  if (rule.State != evaluation.PrevAlertState) {
    WarnOfMissingChannels(logger, rule, *channels);
  }
  std::vector<Needed> needed;
  for (const models::AlertNotification& channel : *channels) {
    Result<std::unique_ptr<Notifier>> notifier = dependencies.Notifiers.InitNotifier(ctx, channel);
    if (!notifier) {
      logger.Error("Could not create notifier", "notifier", channel.Uid, "error", notifier.Err());
      continue;
    }
    // Read before the decision, as `ShouldNotify` needs it. It is also kept for `Send`, whose
    // claim holds only if nobody has changed the state since this moment.
    Result<AlertNotificationState> state = dependencies.Channels.GetOrCreateAlertNotificationState(
        ctx, {.OrgID = rule.OrgID, .AlertID = rule.ID, .NotifierID = channel.Id});
    if (!state) {
      logger.Error("Could not get notification state.", "notifier", channel.Id, "error", state.Err());
      continue;
    }
    if ((*notifier)->ShouldNotify(evaluation, *state)) {
      needed.push_back({std::move(*notifier), std::move(*state)});
    }
  }
  return needed;
}

Result<> NotificationService::RenderAndUploadImage(const Context& ctx, EvalContext& evaluation) const {
  const setting::Cfg& cfg = dependencies.Cfg;
  const Rule& rule = evaluation.Rule;
  // The other half is for the messages.
  const Duration timeout = cfg.LegacyAlerting.NotificationTimeout / 2;
  // One deadline for finding the address, rendering and uploading together. With a notification
  // timeout of 30s, the three share 15s.
  const CancelScope limited = ctx.WithTimeout(timeout);

  // Made first, so that an image store that can't be set up fails before the costly rendering.
  const auto uploader = TRY(imguploader::NewImageUploader(cfg, dependencies.Clock));
  const dashboards::DashboardRef dashboard = TRY(evaluation.GetDashboardUID(limited));
  const rendering::Opts options{
      .Timeout = timeout,
      .OrgID = rule.OrgID,
      .OrgRole = "Admin",
      .Width = 1000,
      .Height = 500,
      .Path = text::Format("d-solo/%s/%s?orgId=%d&panelId=%d", dashboard.Uid, dashboard.Slug, rule.OrgID, rule.PanelID),
      .ConcurrentLimit = cfg.LegacyAlerting.RenderLimit,
      .Theme = "dark"};
  Instant start = dependencies.Clock.Monotonic();
  logger.Debug("Rendering alert panel image", "ruleId", rule.ID, "urlPath", options.Path);
  // Set as soon as the file exists, so it remains even when the upload fails afterwards.
  evaluation.ImageOnDiskPath = TRY(dependencies.Renderer.Render(limited, options)).FilePath;
  logger.Debug("Rendered alert panel image", "ruleId", rule.ID, "path", evaluation.ImageOnDiskPath, "took",
               dependencies.Clock.Since(start));

  start = dependencies.Clock.Monotonic();
  logger.Debug("Uploading alert panel image to external image store", "ruleId", rule.ID, "path",
               evaluation.ImageOnDiskPath);
  evaluation.ImagePublicURL = TRY(uploader->Upload(limited, evaluation.ImageOnDiskPath));
  // An upload may succeed without yielding an address, and then there is nothing to report.
  if (!evaluation.ImagePublicURL.empty()) {
    logger.Debug("Uploaded alert panel image to external image store", "ruleId", rule.ID, "url",
                 evaluation.ImagePublicURL, "took", dependencies.Clock.Since(start));
  }
  return {};
}

/// Of all who have read the same state of a notification, only the one whose claim succeeds sends it.
Result<> NotificationService::Send(const Context& ctx, const EvalContext& evaluation, const Needed& needed) const {
  // The claim compares versions. If two servers have both read version 4, the first claim succeeds
  // and returns the version to go on with, and the second meets a conflict.
  const Result<int64_t> version = dependencies.Channels.SetAlertNotificationStateToPending(
      ctx, {.ID = needed.State.Id,
            .Version = needed.State.Version,
            .AlertRuleStateUpdatedVersion = evaluation.Rule.StateChanges});
  if (!version) {
    // A conflict means that somebody else sends the message, which counts as success here.
    return version.Err().Is(models::ErrChannelStateVersionConflict) ? Result<>() : version.Err();
  }
  const Result<> sent = SendNotification(ctx, *needed.Notifier, evaluation, dependencies.Metrics);
  // People whom a mail has reached must also hear when the alert is resolved, although others got none.
  if (!sent && sent.Err().As<notifications::PartlySent>() == nullptr) {
    return {};  // `SendNotification` has logged why.
  }
  // Needs the version returned by the claim, as the one in `needed.State` is outdated by now.
  const SetAlertNotificationStateToCompleteCommand completion{.ID = needed.State.Id, .Version = *version};
  Result<> noted = dependencies.Channels.SetAlertNotificationStateToComplete(ctx, completion);
  // Tried again just when the time was over, since a context that is done would fail the second
  // write like the first. Other failures are returned at once.
  if (!noted && ctx.IsDone()) {
    // A channel with several addresses may have reached one of them, and waited for another until the time was over.
    const CancelScope late = ctx.Detached().WithTimeout(NotingTimeout);
    noted = dependencies.Channels.SetAlertNotificationStateToComplete(late, completion);
  }
  return noted;
}

}  // namespace lumeris::alerting
