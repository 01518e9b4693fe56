#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/models/alert_rule.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace quota { class Service; }
namespace setting { struct UnifiedAlertingSettings; }
}  // namespace lumeris
namespace lumeris::ngalert::store { class ProvisioningStore; class RuleStore; struct GroupDelta; }
// clang-format on

/// Lets programs and files provision alerting. Some resources can only be changed by whoever has provisioned them.
namespace lumeris::ngalert::provisioning {

struct ProvisionedRule {
  models::AlertRule Rule;
  models::Provenance Provenance;
};

/// The rules. What is written belongs to the writer's provenance from then on; who may not change a rule gets an error
/// that says whose it is. Fails like `store::RuleStore`, and with `models::ErrQuotaExceeded`. Safe to use from any
/// thread.
class AlertRuleService {
 public:
  struct Services {
    const setting::UnifiedAlertingSettings& Cfg;
    db::DB& DB;
    store::RuleStore& Rules;
    store::ProvisioningStore& Provenances;
    quota::Service& Quotas;
  };

  explicit AlertRuleService(const Services& services) : services(services) {}

  Result<ProvisionedRule> GetAlertRule(const Context& ctx, int64_t orgID, std::string_view uid) const;

  /// Puts a rule at the end of its group, with the group's interval. Without a uid it gets one. Returns what is stored.
  Result<models::AlertRule> CreateAlertRule(const Context& ctx, const models::AlertRule& rule,
                                            const models::Provenance& provenance, int64_t userID) const;

  /// The rule keeps its interval, and its place unless it moves into another group. One that is the same already keeps
  /// its version too, and so its alerts. Returns what is stored.
  Result<models::AlertRule> UpdateAlertRule(const Context& ctx, const models::AlertRule& rule,
                                            const models::Provenance& provenance) const;

  /// Runs `update` in a transaction in which these rules have temporary titles, so that each can take the title of
  /// another. It must update all of them. Fails with `store::ErrVersionConflict` when a rule has changed since it was
  /// read.
  Result<> WithTemporaryTitles(const Context& ctx, const std::vector<models::AlertRuleKeyWithVersion>& stored,
                               const std::function<Result<>(const Context&)>& update) const;

  /// A rule that doesn't exist is no failure.
  Result<> DeleteAlertRule(const Context& ctx, int64_t orgID, std::string_view uid,
                           const models::Provenance& provenance) const;

  /// `store::ErrRuleGroupMissing` when the group has no rules. Doesn't fill in the provenance.
  Result<models::AlertRuleGroup> GetRuleGroup(const Context& ctx, int64_t orgID, std::string_view folderUID,
                                              std::string_view title) const;

  /// Gives all rules of a group another interval, in seconds, whoever has provisioned them.
  Result<> UpdateRuleGroup(const Context& ctx, int64_t orgID, std::string_view folderUID, std::string_view title,
                           int64_t interval) const;

  /// Gives a group these rules and no others, in this order. A rule with the uid of a stored one replaces that, even in
  /// another group. Without any rules the group keeps its own, and only takes the interval. Where nothing changes,
  /// nothing is written, and it doesn't matter whose the rules are.
  Result<> ReplaceRuleGroup(const Context& ctx, int64_t orgID, const models::AlertRuleGroup& group, int64_t userID,
                            const models::Provenance& provenance) const;

 private:
  Result<models::RulesGroup> StoredGroup(const Context& ctx, const models::AlertRuleGroupKey& key) const;
  Result<int64_t> LastIndex(const Context& ctx, const models::AlertRuleGroupKey& key) const;
  Result<std::vector<models::AlertRule>> RulesOf(const Context& ctx, int64_t orgID,
                                                 const models::AlertRuleGroup& group) const;
  Result<> Replace(const Context& ctx, const models::AlertRuleGroupKey& key,
                   const std::vector<models::AlertRule>& rules, int64_t userID,
                   const models::Provenance& provenance) const;
  Result<> Save(const Context& ctx, const store::GroupDelta& change, int64_t userID,
                const models::Provenance& provenance) const;
  Result<> DeleteRules(const Context& ctx, int64_t orgID, const std::vector<std::string>& uids) const;
  Result<> CheckLimits(const Context& ctx, int64_t orgID, int64_t userID) const;

  const Services services;
  const log::Logger logger = log::New("ngalert.provisioning.rules");
};

}  // namespace lumeris::ngalert::provisioning
