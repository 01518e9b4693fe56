#include "pkg/services/dashboards/database/new_uid.h"

#include "base/json/json.h"
#include "pkg/services/accesscontrol/grants.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::dashboards::database {
namespace {

/// Each rule gets a new version, without which schedulers would keep the copy that they hold, with the old uid.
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

/// Rules of a panel also name its dashboard in an annotation, for their messages and history. They get no new version,
/// which would end their alerts, so a scheduler follows only when it restarts or the rule changes.
Result<> MoveRulesOfPanels(DBSession& session, const DashboardRow& dashboard, const std::string& uid) {
  session.Cols("id", "annotations").Where("org_id=? AND dashboard_uid=?", dashboard.OrgId, dashboard.Uid);
  for (ngalert::models::AlertRule& rule : TRY(session.Asc("id").ForUpdate().Find<ngalert::models::AlertRule>())) {
    if (const auto named = rule.Annotations.find(ngalert::models::DashboardUIDAnnotation);
        named != rule.Annotations.end()) {
      named->second = uid;
    }
    TRY(session.Exec("UPDATE alert_rule SET dashboard_uid=?, annotations=? WHERE id=?", uid,
                     TRY(json::Marshal(rule.Annotations)), rule.ID));
  }
  return {};
}

}  // namespace

Result<> TakeUID(DBSession& session, Sharing& sharing, const DashboardRow& before, const models::Dashboard& saved,
                 bool takeOverSharing, const Time& now) {
  if (saved.Uid == before.Uid) {
    return {};
  }
  const accesscontrol::ScopeProvider& scopes = saved.IsFolder ? FolderScopes : DashboardScopes;
  const std::string scope = scopes.GetResourceScopeUID(saved.Uid);
  if (before.Uid.empty()) {
    TRY(accesscontrol::DeleteGrants(session, saved.OrgId, scope));
    return takeOverSharing ? Result<>() : sharing.Delete(session, saved.OrgId, {saved.Uid});
  }
  TRY(accesscontrol::MoveGrants(session, saved.OrgId, scopes.GetResourceScopeUID(before.Uid), scope, now));
  TRY(saved.IsFolder ? MoveAlertRules(session, before, saved.Uid, now) : MoveRulesOfPanels(session, before, saved.Uid));
  return sharing.Move(session, saved.OrgId, before.Uid, saved.Uid);
}

}  // namespace lumeris::dashboards::database
