#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/folder.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::user {
struct SignedInUser;
}

/// What unified alerting keeps in the database. One object has all the roles of these headers. Every call joins the
/// transaction that its context carries, and any thread may make it.
namespace lumeris::ngalert::store {

inline constexpr errors::Named ErrVersionConflict{
    "version conflict while updating a record in the database with optimistic locking"};
inline constexpr errors::Named ErrRuleGroupMissing{"rulegroup not found"};

/// The reads that `CalculateChanges` needs.
class RuleReader {
 public:
  virtual ~RuleReader() = default;

  /// Ordered by folder, group, index and id.
  virtual Result<models::RulesGroup> ListAlertRules(const Context& ctx, const models::ListAlertRulesQuery& query) = 0;

  /// All rules of the group that the rule is in; none when there is no such rule.
  virtual Result<models::RulesGroup> GetAlertRulesGroupByRuleUID(
      const Context& ctx, const models::GetAlertRulesGroupByRuleUIDQuery& query) = 0;
};

struct UpdateRule {
  models::AlertRulePtr Existing;  ///< As the writer has read it.
  models::AlertRule New;
};

/// The rules, and the folders that hold them, which alerting calls namespaces.
class RuleStore : public RuleReader {
 public:
  /// `models::ErrAlertRuleMissing` when there is none.
  virtual Result<models::AlertRulePtr> GetAlertRuleByUID(const Context& ctx,
                                                         const models::GetAlertRuleByUIDQuery& query) = 0;

  /// Stores all or none, each as version 1, and returns their ids by uid. A rule without a uid gets one. Fails with
  /// `models::ErrAlertRuleInvalid` or `models::ErrAlertRuleTitleConflict`.
  virtual Result<std::map<std::string, int64_t>> InsertAlertRules(const Context& ctx,
                                                                  std::vector<models::AlertRule> rules) = 0;

  /// Stores all or none, each as the version after the existing one. Each rule can take the title of another that gets
  /// a new one. Also fails with `ErrVersionConflict`, when a rule has changed since it was read.
  virtual Result<> UpdateAlertRules(const Context& ctx, std::vector<UpdateRule> updates) = 0;

  /// Gives rules temporary titles, so that each can take the title of another. Only in a transaction that then updates
  /// all of them with their new titles: their versions and history stay as they are. Fails with `ErrVersionConflict`
  /// when a rule has changed since it was read.
  virtual Result<> SetTemporaryTitles(const Context& ctx,
                                      const std::vector<models::AlertRuleKeyWithVersion>& rules) = 0;

  /// Deletes rules with their history, and ends their alerts: see `InstanceStore::EndAlertInstances`. Uids that no rule
  /// has are ignored.
  virtual Result<> DeleteAlertRulesByUID(const Context& ctx, int64_t orgID, const std::vector<std::string>& uids) = 0;

  /// Makes the scheduler start all rules of a folder afresh. Returns their new versions.
  virtual Result<std::vector<models::AlertRuleKeyWithVersion>> IncreaseVersionForAllRulesInNamespace(
      const Context& ctx, int64_t orgID, std::string_view namespaceUID) = 0;

  /// In seconds; `ErrRuleGroupMissing` when the group has no rules.
  virtual Result<int64_t> GetRuleGroupInterval(const Context& ctx, int64_t orgID, std::string_view namespaceUID,
                                               std::string_view ruleGroup) = 0;

  /// The names that groups have in any organisation, each once.
  virtual Result<std::vector<std::string>> GetRuleGroups(const Context& ctx) = 0;

  /// The folders with rules that the user may view, by uid.
  virtual Result<std::map<std::string, lumeris::models::Folder>> GetUserVisibleNamespaces(
      const Context& ctx, int64_t orgID, const user::SignedInUser& user) = 0;

  /// Fails like `dashboards::FolderService`. Given `withCanSave`, and without access control, it also fails with
  /// `models::ErrNamespaceEditDenied` for a user who may not save into the folder.
  virtual Result<lumeris::models::Folder> GetNamespaceByTitle(const Context& ctx, std::string_view title, int64_t orgID,
                                                              const user::SignedInUser& user, bool withCanSave) = 0;

  /// Fails like `dashboards::FolderService`.
  virtual Result<lumeris::models::Folder> GetNamespaceByUID(const Context& ctx, std::string_view uid, int64_t orgID,
                                                            const user::SignedInUser& user) = 0;

  /// Keeps others from deleting the folder until the context's transaction ends: nobody would find rules that get into
  /// it meanwhile. `dashboards::ErrFolderNotFound` when it is gone already.
  virtual Result<> KeepNamespace(const Context& ctx, int64_t orgID, std::string_view uid) = 0;
};

}  // namespace lumeris::ngalert::store
