#include "pkg/services/ngalert/api/visible_groups.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/models/req_context.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::api {

using lumeris::models::ReqContext;

Groups ByGroup(const models::RulesGroup& rules) {
  Groups groups;
  for (const models::AlertRulePtr& rule : rules) {
    groups[rule->GetGroupKey()].push_back(rule);
  }
  return groups;
}

response::OrAnswer<Folders> VisibleFolders(const ReqContext& c, store::RuleStore& store) {
  return TRY_OR(store.GetUserVisibleNamespaces(c.Ctx(), c.OrgID, c.User()),
                ErrResp(http::StatusInternalServerError, error, "failed to get namespaces visible to the user"));
}

response::OrAnswer<Panel> RequestedPanel(const ReqContext& c) {
  Panel panel{.DashboardUID = c.Query("dashboard_uid")};
  const std::string written = c.Query("panel_id");
  if (const std::string_view id = text::TrimSpace(written); !id.empty()) {
    panel.ID = TRY_OR(text::ParseInt(id), ErrResp(http::StatusBadRequest, error, "invalid panel_id"));
  }
  if (panel.ID != 0 && panel.DashboardUID.empty()) {
    return ErrResp(http::StatusBadRequest, errors::New("panel_id must be set with dashboard_uid"));
  }
  return panel;
}

Result<std::vector<VisibleGroup>> VisibleGroups(const ReqContext& c, store::RuleStore& store, const Folders& folders,
                                                const Panel& panel, const PermissionCheck& check) {
  std::vector<VisibleGroup> visible;
  models::ListAlertRulesQuery query{.OrgID = c.OrgID, .DashboardUID = panel.DashboardUID, .PanelID = panel.ID};
  for (const auto& [uid, folder] : folders) {
    query.NamespaceUIDs.push_back(uid);
  }
  if (query.NamespaceUIDs.empty()) {
    c.Logger.Debug("user does not have access to any namespaces");
    return visible;  // Without a folder the store would list the rules of all.
  }
  for (auto& [key, rules] : ByGroup(TRY(store.ListAlertRules(c.Ctx(), query)))) {
    const auto folder = folders.find(key.NamespaceUID);
    if (folder == folders.end()) {
      c.Logger.Warn(
          "query returned rules that belong to folder the user does not have access to. All rules that belong to that "
          "namespace will not be added to the response",
          "folder_uid", key.NamespaceUID);
    } else if (AuthorizeDatasourceAccess(rules, check)) {
      visible.push_back({key.RuleGroup, folder->second, std::move(rules)});
    }
  }
  return visible;
}

}  // namespace lumeris::ngalert::api
