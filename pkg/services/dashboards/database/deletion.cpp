#include <algorithm>
#include <iterator>

#include "base/text/strings.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/legacy_alerts.h"

namespace lumeris::dashboards::database {
namespace {

constexpr std::string_view TablesOfDashboards[] = {
    "dashboard_tag", "star", "dashboard_version", "dashboard_provisioning", "dashboard_acl",
};

std::string ScopeOf(const DashboardRow& row) {
  return (row.IsFolder ? FolderScopes : DashboardScopes).GetResourceScopeUID(row.Uid);
}

/// Either removes the folder's rules of unified alerting or refuses to leave them without a folder.
Result<> ReleaseAlertRules(DBSession& session, const DashboardRow& folder, bool force) {
  const bool hasRules =
      TRY(session.Table("alert_rule").Where("namespace_uid=? AND org_id=?", folder.Uid, folder.OrgId).Exist());
  if (!hasRules) {
    return {};
  }
  if (!force) {
    return errors::Format("folder cannot be deleted: %w", ErrFolderHasAlertRules);
  }
  // Versions are found by their rules, since a version names the folder that its rule was in at the time.
  TRY(
      session.Exec("DELETE FROM alert_rule_version WHERE rule_org_id=? AND rule_uid IN "
                   "(SELECT uid FROM alert_rule WHERE namespace_uid=? AND org_id=?)",
                   folder.OrgId, folder.Uid, folder.OrgId));
  return session.Exec("DELETE FROM alert_rule WHERE namespace_uid=? AND org_id=?", folder.Uid, folder.OrgId).Status();
}

/// The uids of the rows whose links and comments go with them. When a folder is deleted, its dashboards from files
/// leave theirs, for they are made anew.
Result<std::vector<std::string>> FindUIDsToUnshare(DBSession& session, bool inFolder,
                                                   const std::vector<DashboardRow>& rows) {
  std::vector<int64_t> fromFiles;
  if (inFolder) {
    std::vector<int64_t> ids;
    std::ranges::transform(rows, std::back_inserter(ids), &DashboardRow::Id);
    session.Table("dashboard_provisioning").Cols("dashboard_id").In("dashboard_id", ids);
    TRY(session.ForUpdate().Find(fromFiles));
  }
  std::vector<std::string> uids;
  for (const DashboardRow& row : rows) {
    if (std::ranges::count(fromFiles, row.Id) == 0) {
      uids.push_back(row.Uid);
    }
  }
  return uids;
}

/// Deletes dashboards and folders of one organisation with the rows that hang off them.
Result<> DeleteRows(DBSession& session, int64_t orgID, const std::vector<DashboardRow>& rows,
                    const log::Logger& logger) {
  std::vector<int64_t> ids;
  std::vector<std::string> idTexts;
  std::vector<std::string> scopes;
  for (const DashboardRow& row : rows) {
    ids.push_back(row.Id);
    idTexts.push_back(std::to_string(row.Id));
    scopes.push_back(ScopeOf(row));
  }
  const std::string list = "(" + brelko::builder::Placeholders(rows.size()) + ")";

  TRY(session.Exec(
      "DELETE FROM permission WHERE scope IN " + list + " AND role_id IN (SELECT id FROM role WHERE org_id=?)", scopes,
      orgID));
  TRY(sqlstore::DeleteAlertsOfDashboards(session, ids, logger));
  for (const std::string_view table : TablesOfDashboards) {
    TRY(session.Exec(text::Format("DELETE FROM %s WHERE dashboard_id IN %s", table, list), ids));
  }
  // With the organisation, because the index begins with it.
  TRY(session.Exec("DELETE FROM annotation WHERE org_id=? AND dashboard_id IN " + list, orgID, ids));
  TRY(session.Exec("DELETE FROM playlist_item WHERE type='dashboard_by_id' AND value IN " + list, idTexts));
  return session.Exec("DELETE FROM dashboard WHERE id IN " + list, ids).Status();
}

}  // namespace

Result<> DashboardStore::DeleteDashboard(const Context& ctx, const DeleteDashboardCommand& command) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // The fields that are set are the conditions. The locks keep saves from adding to what is being deleted.
    DashboardRow dashboard{.Id = command.Id, .OrgId = command.OrgId};
    if (command.Id == 0 || !TRY(session.ForUpdate().Get(dashboard))) {
      return ErrDashboardNotFound;
    }
    std::vector<DashboardRow> doomed{dashboard};
    if (dashboard.IsFolder) {
      TRY(ReleaseAlertRules(session, dashboard, command.ForceDeleteFolderRules));
      TRY(session.ForUpdate().Where("org_id=? AND folder_id=?", dashboard.OrgId, dashboard.Id).Find(doomed));
    }
    TRY(sqlstore::Batch(doomed, [&](const std::vector<DashboardRow>& rows) -> Result<> {
      if (!command.KeepSharing) {
        const std::vector<std::string> uids = TRY(FindUIDsToUnshare(session, dashboard.IsFolder, rows));
        TRY(uids.empty() ? Result<>() : sharing.Delete(session, dashboard.OrgId, uids));
      }
      return DeleteRows(session, dashboard.OrgId, rows, logger);
    }));
    return LogEvent(session, store::EntityEventTypeDelete, dashboard.OrgId, dashboard.Uid, dashboard.IsFolder);
  });
}

}  // namespace lumeris::dashboards::database
