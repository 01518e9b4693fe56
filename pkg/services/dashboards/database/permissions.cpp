#include <algorithm>

#include "pkg/models/dashboard_acl.h"
#include "pkg/models/errors.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::dashboards::database {
namespace {

constexpr std::string_view EntryColumns =
    "da.org_id, da.dashboard_id, da.user_id, da.team_id, da.permission, da.role, da.created, da.updated";

Result<std::vector<models::DashboardACLInfoDTO>> DefaultEntries(DBSession& session) {
  const std::string no = session.GetDialect().BooleanStr(false);
  return session
      .SQL(text::Format("SELECT %s, '' AS user_login, '' AS user_email, '' AS team, '' AS title, '' AS slug, "
                        "'' AS uid, %s AS is_folder, %s AS inherited "
                        "FROM dashboard_acl AS da WHERE da.dashboard_id = -1 ORDER BY da.id",
                        EntryColumns, no, no))
      .Find<models::DashboardACLInfoDTO>();
}

/// The entries of the dashboard and of its folder. The default ones join them while the folder, or a dashboard at the
/// root, has no list of its own.
Result<std::vector<models::DashboardACLInfoDTO>> EntriesOf(DBSession& session, int64_t orgID, int64_t dashboardID) {
  const std::string yes = session.GetDialect().BooleanStr(true);
  const std::string no = session.GetDialect().BooleanStr(false);
  return session
      .SQL(text::Format(
               "SELECT %s, u.login AS user_login, u.email AS user_email, ug.name AS team, ug.email AS team_email, "
               "d.title, d.slug, d.uid, d.is_folder, "
               "CASE WHEN (da.dashboard_id = -1 AND d.folder_id > 0) OR da.dashboard_id = d.folder_id "
               "THEN %s ELSE %s END AS inherited "
               "FROM dashboard AS d "
               "LEFT JOIN dashboard folder ON folder.id = d.folder_id "
               "INNER JOIN dashboard_acl AS da ON da.dashboard_id = d.id OR da.dashboard_id = d.folder_id "
               "OR (da.org_id = -1 AND ((folder.id IS NOT NULL AND folder.has_acl = %s) "
               "OR (folder.id IS NULL AND d.has_acl = %s))) "
               "LEFT JOIN %s AS u ON u.id = da.user_id "
               "LEFT JOIN team ug ON ug.id = da.team_id "
               "WHERE d.org_id = ? AND d.id = ? ORDER BY da.id ASC",
               EntryColumns, yes, no, no, no, sqlstore::UserTable(session)),
           orgID, dashboardID)
      .Find<models::DashboardACLInfoDTO>();
}

Result<> Validate(const models::DashboardACL& item) {
  if (item.UserID == 0 && item.TeamID == 0 && !(item.Role && item.Role->IsValid())) {
    return models::ErrDashboardPermissionWithoutSubject;
  }
  if (item.DashboardID == 0) {
    return models::ErrDashboardPermissionWithoutDashboard;
  }
  return {};
}

/// A list shows the names and addresses of those on it, so only members and teams of the organisation get onto one. Who
/// is on it already may stay.
Result<> ValidateHolder(DBSession& session, const models::DashboardACL& item,
                        const std::vector<models::DashboardACL>& listed) {
  if (item.UserID > 0 && std::ranges::count(listed, item.UserID, &models::DashboardACL::UserID) == 0 &&
      !TRY(session.Table("org_user").Where("org_id=? AND user_id=?", item.OrgID, item.UserID).Exist())) {
    return user::ErrUserNotFound;
  }
  if (item.TeamID > 0 && std::ranges::count(listed, item.TeamID, &models::DashboardACL::TeamID) == 0 &&
      !TRY(session.Table("team").Where("org_id=? AND id=?", item.OrgID, item.TeamID).Exist())) {
    return models::ErrTeamNotFound;
  }
  return {};
}

/// Whether the user has at least that level on any dashboard that meets the condition.
Result<bool> HasPermissionOnAny(const Dependencies& uses, const Context& ctx, const user::SignedInUser& user,
                                models::PermissionType level, std::string_view condition) {
  sqlstore::SQLBuilder query(uses.Cfg, uses.DB.GetDialect());
  query.Write("SELECT dashboard.id FROM dashboard WHERE dashboard.org_id = ?", user.OrgID);
  query.Write(condition);
  query.WriteDashboardPermissionFilter(user, level);
  query.Write(" LIMIT 1");
  return uses.DB.FromSession(ctx, [&](DBSession& session) -> Result<bool> {
    int64_t id = 0;
    return session.SQL(query.Text(), query.Args()).Get(id);
  });
}

}  // namespace

Result<std::vector<models::DashboardACLInfoDTO>> DashboardStore::GetDashboardACLInfoList(const Context& ctx,
                                                                                         int64_t orgID,
                                                                                         int64_t dashboardID) {
  auto entries = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    return dashboardID == 0 ? DefaultEntries(session) : EntriesOf(session, orgID, dashboardID);
  }));
  for (models::DashboardACLInfoDTO& entry : entries) {
    entry.PermissionName = models::String(entry.Permission);
  }
  return entries;
}

Result<bool> DashboardStore::HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) {
  if (user.HasRole(roletype::RoleEditor)) {
    return true;
  }
  const std::string isFolder = " AND dashboard.is_folder = " + uses.DB.GetDialect().BooleanStr(true);
  return HasPermissionOnAny(uses, ctx, user, models::PermissionType::Edit, isFolder);
}

Result<bool> DashboardStore::HasAdminPermissionInDashboardsOrFolders(const Context& ctx,
                                                                     const user::SignedInUser& user) {
  if (user.HasRole(roletype::RoleAdmin)) {
    return true;
  }
  return HasPermissionOnAny(uses, ctx, user, models::PermissionType::Admin, "");
}

Result<> DashboardStore::UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                                            std::vector<models::DashboardACL> items) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // First, because this locks the row: two lists that are saved at once must not end up as one.
    TRY(session.Exec("UPDATE dashboard SET has_acl=? WHERE id=?", true, dashboardID));
    // Deleting nothing would lock the place for new rows on MySQL, and make simultaneous saves wait for each other.
    const auto listed = TRY(session.Where("dashboard_id=?", dashboardID).Find<models::DashboardACL>());
    if (!listed.empty()) {
      TRY_OR(session.Exec("DELETE FROM dashboard_acl WHERE dashboard_id=?", dashboardID),
             errors::Format("deleting from dashboard_acl failed: %w", error));
    }
    for (models::DashboardACL item : items) {
      TRY(Validate(item));
      TRY(ValidateHolder(session, item, listed));
      item.Id = 0;
      TRY(session.Nullable("user_id", "team_id").Insert(item));
    }
    return {};
  });
}

}  // namespace lumeris::dashboards::database
