#include "pkg/services/sqlstore/legacy_alerts.h"

#include <algorithm>
#include <set>

#include "pkg/models/alert.h"
#include "pkg/services/tag/tag.h"

namespace lumeris::sqlstore {
namespace {

/// Not the annotations: rules of unified alerting have numbers of their own, and so some have the alert's.
constexpr std::string_view AlertDeletions[] = {
    "DELETE FROM alert WHERE id = ?",
    "DELETE FROM alert_notification_state WHERE alert_id = ?",
    "DELETE FROM alert_rule_tag WHERE alert_id = ?",
};

Result<> DeleteAlert(DBSession& session, int64_t id, std::string_view reason, const log::Logger& logger) {
  logger.Debug("Deleting alert", "id", id, "reason", reason);
  for (const std::string_view deletion : AlertDeletions) {
    TRY(session.Exec(deletion, id));
  }
  return {};
}

const models::Alert* OfPanel(const std::vector<models::Alert>& alerts, int64_t panelID) {
  const auto found = std::ranges::find(alerts, panelID, &models::Alert::PanelId);
  return found != alerts.end() ? &*found : nullptr;
}

/// Returns the id of the alert's row.
Result<int64_t> StoreAlert(DBSession& session, models::Alert alert, const models::Alert* existing, const Time& now,
                           const log::Logger& logger) {
  if (existing == nullptr) {
    alert.Id = 0;
    alert.Updated = now;
    alert.Created = now;
    alert.State = models::AlertStateUnknown;
    alert.NewStateDate = now;
    TRY(session.Insert(alert));
    logger.Debug("Alert inserted", "name", alert.Name, "id", alert.Id);
    return alert.Id;
  }
  if (existing->ContainsUpdates(alert)) {
    alert.Id = existing->Id;
    alert.Updated = now;
    alert.State = existing->State;
    TRY(session.ID(alert.Id).MustCols("message", "for").Update(alert));
    logger.Debug("Alert updated", "name", alert.Name, "id", alert.Id);
  }
  return existing->Id;
}

Result<> LinkTags(const Context& ctx, DBSession& session, tag::Service& tags, int64_t alertID,
                  const models::Alert& alert) {
  // Tags that differ only in their letter case are one on MySQL.
  std::set<int64_t> tagIDs;
  for (const tag::Tag& tag : TRY(tags.EnsureTagsExist(ctx, alert.GetTagsFromSettings()))) {
    tagIDs.insert(tag.Id);
  }
  for (const int64_t tagID : tagIDs) {
    TRY(session.Exec("INSERT INTO alert_rule_tag (alert_id, tag_id) VALUES(?,?)", alertID, tagID));
  }
  return {};
}

}  // namespace

Result<> ReplaceAlerts(const Context& ctx, DBSession& session, tag::Service& tags, int64_t dashboardID,
                       const std::vector<models::Alert>& alerts, const Time& now, const log::Logger& logger) {
  const auto existing = TRY(session.Where("dashboard_id = ?", dashboardID).Asc("id").Find<models::Alert>());
  for (const models::Alert& alert : alerts) {
    const models::Alert* replaced = OfPanel(existing, alert.PanelId);
    const int64_t id = TRY(StoreAlert(session, alert, replaced, now, logger));
    if (replaced != nullptr) {
      TRY(session.Exec("DELETE FROM alert_rule_tag WHERE alert_id = ?", id));
    }
    TRY(LinkTags(ctx, session, tags, id, alert));
  }
  for (const models::Alert& alert : existing) {
    if (OfPanel(alerts, alert.PanelId) == nullptr) {
      TRY(DeleteAlert(session, alert.Id, "Removed from dashboard", logger));
      TRY(session.Exec("DELETE FROM annotation WHERE alert_id = ? AND dashboard_id = ?", alert.Id, dashboardID));
    }
  }
  return {};
}

Result<> DeleteAlertsOfDashboards(DBSession& session, const std::vector<int64_t>& dashboardIDs,
                                  const log::Logger& logger) {
  const auto ids = TRY(session.Table("alert").Cols("id").In("dashboard_id", dashboardIDs).Asc("id").Find<int64_t>());
  for (const int64_t id : ids) {
    TRY(DeleteAlert(session, id, "Dashboard deleted", logger));
  }
  return {};
}

}  // namespace lumeris::sqlstore
