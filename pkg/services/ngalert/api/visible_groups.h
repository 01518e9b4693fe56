#pragma once

#include <map>
#include <string>
#include <vector>

#include "pkg/api/response/or_answer.h"
#include "pkg/models/folder.h"
#include "pkg/services/ngalert/api/authorization.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::ngalert::store {
class RuleStore;
}

// Which of the organisation's rules the caller sees, whether in a list of rules, of their states or of their alerts.
namespace lumeris::ngalert::api {

using Groups = std::map<models::AlertRuleGroupKey, models::RulesGroup>;

Groups ByGroup(const models::RulesGroup& rules);

using Folders = std::map<std::string, lumeris::models::Folder>;

/// The folders with rules that the caller may view, by uid.
response::OrAnswer<Folders> VisibleFolders(const lumeris::models::ReqContext& c, store::RuleStore& store);

/// Empty for all rules.
struct Panel {
  std::string DashboardUID;
  int64_t ID = 0;  ///< 0 for all panels of the dashboard.
};

/// The dashboard and panel whose rules the caller asks for with "dashboard_uid" and "panel_id".
response::OrAnswer<Panel> RequestedPanel(const lumeris::models::ReqContext& c);

struct VisibleGroup {
  std::string Name;
  const lumeris::models::Folder& Folder;
  models::RulesGroup Rules;
};

/// The groups in `folders` of which the caller may query all data sources. `folders` must outlive them.
Result<std::vector<VisibleGroup>> VisibleGroups(const lumeris::models::ReqContext& c, store::RuleStore& store,
                                                const Folders& folders, const Panel& panel,
                                                const PermissionCheck& check);

}  // namespace lumeris::ngalert::api
