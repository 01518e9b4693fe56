#include "pkg/services/dashboards/database/new_uid.h"

#include "base/text/strings.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/batch.h"

namespace lumeris::dashboards::database {
namespace {

/// Of an organisation's permissions. In this form it is by the scope that every database finds them.
constexpr std::string_view InOrganisation =
    " AND EXISTS (SELECT 1 FROM role WHERE role.id=permission.role_id AND role.org_id=?)";

/// Deletes what grants something at the new scope, but not what belongs to the old one: a database may take both for
/// equal, when only the letter case differs.
Result<> DeletePermissionsLeftAt(DBSession& session, const std::string& scope, const std::string& oldScope,
                                 int64_t orgID) {
  // One by one: deleting nothing would lock the place for new rows on MySQL, and make simultaneous saves wait.
  std::vector<int64_t> left;
  session.Table("permission")
      .Cols("id")
      .Where(text::Concat("scope=? AND scope<>?", InOrganisation), scope, oldScope, orgID);
  TRY(session.Find(left));
  return sqlstore::Batch(left, [&](const std::vector<int64_t>& ids) {
    return session.Exec("DELETE FROM permission WHERE id IN (" + brelko::builder::Placeholders(ids.size()) + ")", ids)
        .Status();
  });
}

/// Each gets a new version, as after a new title of the folder: schedulers keep a rule whose version they have.
Result<> MoveAlertRules(DBSession& session, const DashboardRow& folder, const std::string& uid, const Time& now) {
  const auto moved = session.Exec(
      "UPDATE alert_rule SET namespace_uid=?, version=version+1, updated=? WHERE org_id=? AND namespace_uid=?", uid,
      now, folder.OrgId, folder.Uid);
  // Rules that an earlier folder has left there can have the same titles.
  if (!moved && session.GetDialect().IsUniqueConstraintViolation(moved.Err())) {
    return ErrFolderUidHasAlertRules;
  }
  return moved.Status();
}

Result<> MovePublicConfigurations(DBSession& session, const DashboardRow& dashboard, const std::string& uid) {
  // Whoever has the link to a dashboard that is gone must not see this one.
  TRY(session.Exec("DELETE FROM dashboard_public WHERE org_id=? AND dashboard_uid=? AND dashboard_uid<>?",
                   dashboard.OrgId, uid, dashboard.Uid));
  return session
      .Exec("UPDATE dashboard_public SET dashboard_uid=? WHERE org_id=? AND dashboard_uid=?", uid, dashboard.OrgId,
            dashboard.Uid)
      .Status();
}

}  // namespace

Result<> TakeUID(DBSession& session, const DashboardRow& before, const models::Dashboard& saved, const Time& now) {
  if (saved.Uid == before.Uid) {
    return {};
  }
  const accesscontrol::ScopeProvider& scopes = saved.IsFolder ? FolderScopes : DashboardScopes;
  const std::string scope = scopes.GetResourceScopeUID(saved.Uid);
  const std::string oldScope = scopes.GetResourceScopeUID(before.Uid);
  TRY(DeletePermissionsLeftAt(session, scope, oldScope, saved.OrgId));
  if (before.Uid.empty()) {
    return {};
  }
  TRY(session.Exec(text::Concat("UPDATE permission SET scope=?, updated=? WHERE scope=?", InOrganisation), scope, now,
                   oldScope, saved.OrgId));
  return saved.IsFolder ? MoveAlertRules(session, before, saved.Uid, now)
                        : MovePublicConfigurations(session, before, saved.Uid);
}

}  // namespace lumeris::dashboards::database
