#include "pkg/services/dashboards/database/new_uid.h"

#include <algorithm>

#include "base/json/json.h"
#include "pkg/services/accesscontrol/grants.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashver/service.h"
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

/// Adds the panels with queries, also those of collapsed rows. The front end leaves queries in headings, too, with
/// which many dashboards begin alike.
void AddPanels(const json::Value& holder, std::vector<json::Value>& panels) {
  for (const json::Value& panel : holder["panels"].Items()) {
    const bool isHeading = panel["type"] == "row" || panel["type"] == "text";
    if (!isHeading && panel["targets"].Size() > 0) {
      panels.push_back(panel);
    }
    AddPanels(panel, panels);
  }
}

/// Whether the file from which a dashboard is saved was about another one so far. A new release can change the title
/// together with the uid, or the panels, or a person may have changed them, so one thing in common with any version is
/// enough. If no version from a file is left, nobody knows.
Result<bool> WasAboutAnother(DBSession& session, const DashboardRow& before, const models::Dashboard& saved) {
  std::vector<json::Value> panels;
  AddPanels(saved.Data.Interface(), panels);
  session.Cols("created_by", "data").Where("dashboard_id=?", saved.Id).Desc("version");
  const auto versions = TRY(session.Find<dashver::DashboardVersion>());
  const auto fromFile = std::ranges::find_if(versions, [](const auto& version) { return version.CreatedBy < 0; });
  if (fromFile == versions.end()) {
    return false;
  }
  const json::Value& fileUID = fromFile->Data.Interface()["uid"];
  for (const dashver::DashboardVersion& version : versions) {
    const json::Value& model = version.Data.Interface();
    // A person may have given the dashboard another uid than the file. Versions with neither are of a dashboard that
    // the file was about before.
    if (model["uid"] != fileUID && model["uid"] != before.Uid) {
      continue;
    }
    std::vector<json::Value> earlier;
    AddPanels(model, earlier);
    if (model["title"] == saved.Title || std::ranges::find_first_of(panels, earlier) != panels.end()) {
      return false;
    }
  }
  return true;
}

/// Strangers who have the link must not see another dashboard in place of theirs.
Result<> SwitchOffLinkToAnother(DBSession& session, const DashboardRow& before, const models::Dashboard& saved) {
  session.Table("dashboard_public").Cols("uid").Where("org_id=? AND dashboard_uid=?", before.OrgId, before.Uid);
  const auto enabled = TRY(session.And("is_enabled=?", true).ForUpdate().Find<std::string>());
  if (enabled.empty() || !TRY(WasAboutAnother(session, before, saved))) {
    return {};
  }
  return session
      .Exec("UPDATE dashboard_public SET is_enabled=? WHERE org_id=? AND dashboard_uid=?", false, before.OrgId,
            before.Uid)
      .Status();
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
  TRY(takeOverSharing ? SwitchOffLinkToAnother(session, before, saved) : Result<>());
  return sharing.Move(session, saved.OrgId, before.Uid, saved.Uid);
}

}  // namespace lumeris::dashboards::database
