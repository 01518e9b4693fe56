#pragma once

#include <string>

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/api/visible_groups.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace dashboards { class DashboardService; }
namespace db { class DB; }
namespace guardian { class Guardians; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct UnifiedAlertingSettings; }
}  // namespace lumeris
namespace lumeris::ngalert {
namespace eval { class Evaluator; }
namespace metrics { struct API; }
namespace schedule { class ScheduleService; }
namespace store { class ProvisioningStore; class RuleStore; struct GroupDelta; }
}  // namespace lumeris::ngalert
// clang-format on

namespace lumeris::ngalert::api {

/// Who has provisioned which rule, by the rules' uids.
using Provenances = std::map<std::string, models::Provenance>;

/// Lets users read, replace and delete groups of alert rules. The namespace of a group is a folder, named by its title.
class RulerAPI {
 public:
  struct Services {
    const setting::UnifiedAlertingSettings& Cfg;
    accesscontrol::AccessControl& AccessControl;
    quota::Service& Quotas;
    db::DB& DB;
    dashboards::DashboardService& Dashboards;
    guardian::Guardians& Guardians;
    store::RuleStore& Rules;
    store::ProvisioningStore& Provenances;
    schedule::ScheduleService& Schedule;
    eval::Evaluator& Evaluator;
    metrics::API& Metrics;
  };

  explicit RulerAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetRules(lumeris::models::ReqContext& c) const;
  response::Response GetNamespaceRules(lumeris::models::ReqContext& c) const;
  response::Response GetRuleGroup(lumeris::models::ReqContext& c) const;
  response::Response DeleteRules(lumeris::models::ReqContext& c) const;
  response::Response PostRuleGroup(lumeris::models::ReqContext& c) const;

  /// The folder that the route names. To save into it, the caller must be allowed to.
  response::OrAnswer<lumeris::models::Folder> Namespace(const lumeris::models::ReqContext& c, bool toSave) const;
  Result<Provenances> GetProvenances(const Context& ctx, int64_t orgID) const;

  /// Fails for a condition that can't be evaluated, unless a data source is gone and the stored rule of that uid has
  /// the same condition: otherwise nobody could save the other rules of its group.
  Result<> CheckCondition(const lumeris::models::ReqContext& c, const models::Condition& condition,
                          const std::string& uid) const;

  /// Deletes a group, or without a name all groups of the folder, and returns the deleted rules. Groups that the caller
  /// must not delete stay; it fails when there are no others.
  Result<std::vector<models::AlertRuleKey>> DeleteGroups(const Context& ctx, const lumeris::models::ReqContext& c,
                                                         const models::AlertRuleGroupKey& key,
                                                         const Provenances& provenances) const;

  /// Gives a group its new content, in one transaction. Returns the changes.
  Result<store::GroupDelta> UpdateAlertRulesInGroup(const lumeris::models::ReqContext& c,
                                                    const models::AlertRuleGroupKey& key,
                                                    const std::vector<models::AlertRule>& rules) const;
  /// Moving rules out of a folder takes the same rights there as changing its groups.
  Result<> AuthorizeLeftFolders(const Context& ctx, const lumeris::models::ReqContext& c,
                                const store::GroupDelta& change) const;
  /// Notifications show a rule's panel as an administrator sees it, to whom its author likes. So he must see it, too.
  Result<> AuthorizePanels(const Context& ctx, const lumeris::models::ReqContext& c,
                           const store::GroupDelta& change) const;
  Result<> Save(const Context& ctx, const lumeris::models::ReqContext& c, const store::GroupDelta& change,
                const log::Logger& logger) const;
  Result<> VerifyProvisionedRulesNotAffected(const Context& ctx, const store::GroupDelta& change) const;

  const Services services;
  const log::Logger logger = log::New("ngalert.api");
};

}  // namespace lumeris::ngalert::api
