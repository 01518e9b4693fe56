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

/// Whether a panel has queries of its own.
bool HasQueries(const json::Value& panel) {
  // The front end leaves queries in headings and lists, too, which many dashboards share.
  static constexpr std::string_view WithoutQueries[] = {"row", "text", "dashlist", "alertlist"};
  // The data source of a panel that shows the results of another panel.
  constexpr std::string_view OtherPanel = "-- Dashboard --";
  const json::Value& source = panel["datasource"];
  return panel["targets"].Size() > 0 && std::ranges::count(WithoutQueries, panel["type"]) == 0 &&
         source != OtherPanel && source["uid"] != OtherPanel;
}

/// Adds the title, data source and queries of each panel that has queries, also of those in collapsed rows. All else
/// changes by itself, when panels are moved or a newer version of the front end saves them.
void AddPanels(const json::Value& holder, std::vector<std::string>& panels) {
  for (const json::Value& panel : holder["panels"].Items()) {
    if (HasQueries(panel)) {
      panels.push_back(
          MUST(json::Marshal(json::Value::Array({panel["title"], panel["datasource"], panel["targets"]}))));
    }
    AddPanels(panel, panels);
  }
}

std::vector<std::string> SortedPanels(const json::Value& dashboard) {
  std::vector<std::string> panels;
  AddPanels(dashboard, panels);
  std::ranges::sort(panels);
  return panels;
}

/// Whether each dashboard shares at least half of its panels with the other, and at least one.
bool AreAlike(const std::vector<std::string>& panels, const std::vector<std::string>& earlier) {
  std::vector<std::string> same;
  std::ranges::set_intersection(panels, earlier, std::back_inserter(same));
  return !same.empty() && 2 * same.size() >= std::max(panels.size(), earlier.size());
}

/// Whether the file from which a dashboard is saved was about another one so far. A new release can change the title
/// together with the uid, or the panels, or a person may have changed them, so the title or half of the panels of any
/// version are enough. If no version from a file is left, nobody knows.
Result<bool> WasAboutAnother(DBSession& session, const DashboardRow& before, const models::Dashboard& saved) {
  const std::vector<std::string> panels = SortedPanels(saved.Data.Interface());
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
    if (model["title"] == saved.Title || AreAlike(panels, SortedPanels(model))) {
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
  TRY(session.Exec("UPDATE dashboard_public SET is_enabled=? WHERE org_id=? AND dashboard_uid=?", false, before.OrgId,
                   before.Uid));
  session.AfterCommit([orgID = saved.OrgId, oldUID = before.Uid, newUID = saved.Uid, title = saved.Title] {
    static const log::Logger logger = log::New("dashboard-store");
    logger.Warn("Switched off a public link, because the file of its dashboard is about another one now", "orgId",
                orgID, "oldUid", oldUID, "newUid", newUID, "newTitle", title);
  });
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
  TRY(takeOverSharing ? SwitchOffLinkToAnother(session, before, saved) : Result<>());
  return sharing.Move(session, saved.OrgId, before.Uid, saved.Uid);
}

}  // namespace lumeris::dashboards::database
