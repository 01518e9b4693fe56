/*
 * Ties the parts of alerting together and runs them for the life of the server. The constructor
 * subscribes to events about folders and organisations. `Run` first restores alerts from saved
 * states, then runs the Alertmanagers, the router and, where evaluations are on, the schedule
 * until they end. A renamed folder raises the versions of its rules in the store, and the schedule
 * is then told of each one.
 */
#include "pkg/services/ngalert/ngalert.h"

#include "base/tasks/clock.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/schedule/alerts.h"
#include "pkg/services/ngalert/schedule/schedule.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert {
namespace {

/// How long a server that stops tries to save alert states. When the last evaluations have taken longer to save theirs,
/// the database hangs, and no time is left.
constexpr Duration LastSaveTimeout = 5s;

}  // namespace

AlertNG::AlertNG(const Dependencies& dependencies) : services(dependencies) {
  // The folder's title reaches alerts as a label, so a rename matters only while that label is in
  // use.
  if (!services.Cfg.ReservedLabels.IsReservedLabelDisabled(models::FolderTitleLabel)) {
    SubscribeToFolderChanges();
  }
  // A new organisation gets synced at once. The listeners hold `this`, so the object must outlive
  // their use by the bus.
  services.Bus.AddEventListener<events::OrgCreated>([this](const Context& ctx, const events::OrgCreated&) -> Result<> {
    services.MultiOrgAlertmanager.SyncNow(ctx);
    return {};
  });
}

Result<> AlertNG::Run(const Context& ctx) {
  logger.Debug("ngalert starting");
  // Comes before the children start, so the first evaluations find the earlier states loaded.
  RestoreAlerts(ctx);

  tasks::Group children(ctx);
  children.Start([this](const Context& ctx) { return services.MultiOrgAlertmanager.Run(ctx); });
  children.Start([this](const Context& ctx) { return services.AlertsRouter.Run(ctx); });
  if (services.Cfg.ExecuteAlerts) {
    children.Start([this](const Context& ctx) { return RunSchedule(ctx); });
  }
  return children.Wait();
}

Result<> AlertNG::RunSchedule(const Context& ctx) const {
  // Made from a fresh context: `ctx` is already cancelled when the schedule stops, and saving
  // under it would be cut off.
  const CancelScope saving = Context().WithCancel();
  tasks::Timer limit(services.Clock, [&] { saving.Cancel(); });
  // The time runs from the stop signal, not from the end of the schedule. If the last evaluations
  // take 4s, 1s is left for saving. Declared last, the subscription is destroyed before the timer
  // it uses.
  const Subscription stopping = ctx.OnDone([&] { limit.Set(LastSaveTimeout); });
  // An error from the schedule returns here, and nothing more is saved.
  TRY(services.Schedule.Run(ctx));
  services.StateManager.SaveUnsaved(saving);
  return {};
}

void AlertNG::RestoreAlerts(const Context& ctx) const {
  // States are loaded even where evaluations are off; only sending the alerts is skipped then.
  const std::map<int64_t, std::vector<state::RestoredRule>> restored = services.StateManager.Warm(ctx);
  if (!services.Cfg.ExecuteAlerts) {
    return;  // Without evaluations, nobody would send the alerts again, and all would be resolved.
  }
  for (const auto& [orgID, rules] : restored) {
    // The callback borrows `rules` from the local map, so it must not be kept beyond this call.
    services.AlertsSender.RestoreAlerts(orgID, [&, &rules = rules](const notifier::IsNotifiedAsFiring& isNotified) {
      return schedule::FromRestoredStates(rules, isNotified, services.Cfg, &services.AppURL, services.Clock);
    });
  }
}

void AlertNG::SubscribeToFolderChanges() {
  services.Bus.AddEventListener<events::FolderTitleUpdated>(
      [this](const Context&, const events::FolderTitleUpdated& event) -> Result<> {
        // The update runs as its own task, so the publisher needn't wait for the database. The
        // event is copied because the reference may be gone by then, and a failure is only logged.
        folderChanges.Start([this, event](const Context&) -> Result<> {
          RestartRulesIn(event);
          return {};
        });
        return {};
      });
}

void AlertNG::RestartRulesIn(const events::FolderTitleUpdated& folder) const {
  logger.Debug("Got folder title updated event. updating rules in the folder", "folder_uid", folder.UID);
  // The store goes first. If it fails, the schedule isn't told of versions that don't exist.
  const auto restarted =
      services.RuleStore.IncreaseVersionForAllRulesInNamespace(Context::Background(), folder.OrgID, folder.UID);
  if (!restarted) {
    logger.Error("Failed to update alert rules in the folder after its title was changed", "err", restarted.Err(),
                 "folder_uid", folder.UID, "folder", folder.Title);
    return;
  }
  if (restarted->empty()) {
    logger.Debug("no alert rules found in the folder. nothing to update", "folder_uid", folder.UID, "folder",
                 folder.Title);
    return;
  }
  logger.Debug("rules that belong to the folder have been updated successfully. clearing their status", "updated_rules",
               restarted->size());
  for (const models::AlertRuleKeyWithVersion& rule : *restarted) {
    services.Schedule.UpdateAlertRule(rule, rule.Version);
  }
}

}  // namespace lumeris::ngalert
