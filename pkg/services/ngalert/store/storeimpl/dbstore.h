/*
 * Declares one class that implements the store interfaces of alerting on a shared database. Many
 * calls go straight to the database, but saving the states of an evaluation and reading those of a
 * rule pass through two batchers, which hand what they have gathered to SaveInstanceRows and
 * ReadInstances. The batchers' callbacks hold a pointer to the store, so it has to stay at its
 * address for as long as they may run.
 */
#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/schedule/rules_store.h"
#include "pkg/services/ngalert/store/admin_configurations.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/ngalert/store/images.h"
#include "pkg/services/ngalert/store/instances.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/services/sqlstore/transaction_batcher.h"

namespace lumeris::accesscontrol {
// Declarations are enough for these classes, as the store only holds or passes references to them.
class AccessControl;
}
namespace lumeris::dashboards {
class DashboardService;
class FolderService;
}  // namespace lumeris::dashboards
namespace lumeris::db {
class DB;
}
namespace lumeris::guardian {
class Guardians;
}
namespace lumeris::setting {
struct UnifiedAlertingSettings;
}
namespace lumeris::sqlstore {
class DBSession;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::ngalert::store {

// Both stay incomplete here. Code that looks into them has to include instance_row.h.
struct InstanceRow;
struct InstancesOfRule;

/// All stores of unified alerting. Everything lies in the database.
class DBstore final : public RuleStore,
                      public schedule::RulesStore,
                      public InstanceStore,
                      public OrgStore,
                      public AdminConfigurationStore,
                      public ProvisioningStore,
                      public AlertingStore,
                      public ImageAdminStore {
 public:
  // What the store works with. Apart from the logger, which is copied, the store keeps references,
  // so these objects have to outlive it. The struct itself may be a temporary.
  struct Dependencies {
    const setting::UnifiedAlertingSettings& Cfg;
    db::DB& SQLStore;
    const log::Logger& Logger;
    dashboards::FolderService& FolderService;
    accesscontrol::AccessControl& AccessControl;
    dashboards::DashboardService& DashboardService;
    guardian::Guardians& Guardians;
    const tasks::Clock& Clock;
  };

  explicit DBstore(const Dependencies& dependencies);

  // rules.cpp
  Result<models::RulesGroup> ListAlertRules(const Context& ctx, const models::ListAlertRulesQuery& query) override;
  Result<models::RulesGroup> GetAlertRulesGroupByRuleUID(
      const Context& ctx, const models::GetAlertRulesGroupByRuleUIDQuery& query) override;
  Result<models::AlertRulePtr> GetAlertRuleByUID(const Context& ctx,
                                                 const models::GetAlertRuleByUIDQuery& query) override;
  Result<int64_t> GetRuleGroupInterval(const Context& ctx, int64_t orgID, std::string_view namespaceUID,
                                       std::string_view ruleGroup) override;
  Result<std::vector<std::string>> GetRuleGroups(const Context& ctx) override;
  Result<std::vector<models::AlertRuleKeyWithVersion>> GetAlertRulesKeysForScheduling(const Context& ctx) override;
  Result<schedule::SchedulableRules> GetAlertRulesForScheduling(const Context& ctx, bool populateFolders) override;

  // rule_changes.cpp
  Result<std::map<std::string, int64_t>> InsertAlertRules(const Context& ctx,
                                                          std::vector<models::AlertRule> rules) override;
  Result<> UpdateAlertRules(const Context& ctx, std::vector<UpdateRule> updates) override;
  Result<> SetTemporaryTitles(const Context& ctx, const std::vector<models::AlertRuleKeyWithVersion>& rules) override;
  Result<> DeleteAlertRulesByUID(const Context& ctx, int64_t orgID, const std::vector<std::string>& uids) override;
  Result<std::vector<models::AlertRuleKeyWithVersion>> IncreaseVersionForAllRulesInNamespace(
      const Context& ctx, int64_t orgID, std::string_view namespaceUID) override;

  // namespaces.cpp
  Result<std::map<std::string, lumeris::models::Folder>> GetUserVisibleNamespaces(
      const Context& ctx, int64_t orgID, const user::SignedInUser& user) override;
  Result<lumeris::models::Folder> GetNamespaceByTitle(const Context& ctx, std::string_view title, int64_t orgID,
                                                      const user::SignedInUser& user, bool withCanSave) override;
  Result<lumeris::models::Folder> GetNamespaceByUID(const Context& ctx, std::string_view uid, int64_t orgID,
                                                    const user::SignedInUser& user) override;
  Result<> KeepNamespace(const Context& ctx, int64_t orgID, std::string_view uid) override;

  // instances.cpp
  Result<models::AlertInstance> GetAlertInstance(const Context& ctx,
                                                 const models::GetAlertInstanceQuery& query) override;
  // Only the organisation is required: an empty rule UID, state or reason, or a zero NeededAt,
  // leaves out its condition.
  Result<std::vector<models::AlertInstance>> ListAlertInstances(const Context& ctx,
                                                                const models::ListAlertInstancesQuery& query) override;
  // Takes no context, because the query may be shared with other callers; it has a time limit of
  // its own instead. States of vanished series are left out if both their last evaluation and
  // their end were before `endedSince`.
  Result<std::vector<models::AlertInstance>> ListAlertInstancesByRule(const models::AlertRuleKey& key,
                                                                      const Time& endedSince) override;
  // The newest evaluation that isn't after `until`. If there is none, the result is `until`
  // itself, so the caller can't tell this from an evaluation at that very moment.
  Result<Time> LastEvaluation(const Context& ctx, const Time& until) override;
  // Only organisations that have at least one stored state. See GetOrgs for those in the table of
  // organisations.
  Result<std::vector<int64_t>> FetchOrgIds(const Context& ctx) override;
  // Saves at once, without waiting for a batch. A late state that is outdated is skipped, and that
  // counts as success.
  Result<> SaveAlertInstance(const Context& ctx, const models::SaveAlertInstanceCommand& command) override;
  // Returns one outcome for each command, in their order. An invalid command gets its error
  // without keeping the others from being saved. The time limit is added to whatever `limit`
  // already sets.
  std::vector<Result<>> SaveAlertInstances(const std::vector<models::SaveAlertInstanceCommand>& commands,
                                           const Context& limit = {}) override;
  // Deletes the given series of a single rule in one transaction, so a failure leaves them all.
  Result<> DeleteAlertInstances(const Context& ctx, const models::AlertRuleKey& key,
                                const std::vector<std::string>& labelsHashes) override;
  // Turns the states of the rules into normal ones of missing series, and deletes those that were
  // normal and ended long ago. With `until`, states evaluated after it are left alone.
  Result<> EndAlertInstances(const Context& ctx, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                             const std::optional<Time>& until) override;
  // Works in rounds that are committed one by one, so after a failure the earlier rounds remain
  // deleted and a later call goes on from there.
  Result<> DeleteVanishedAlertInstances(const Context& ctx, const Time& now) override;
  Result<std::vector<int64_t>> GetOrgs(const Context& ctx) override;

  // admin_configurations.cpp
  Result<models::AdminConfiguration> GetAdminConfiguration(const Context& ctx, int64_t orgID) override;
  Result<std::vector<models::AdminConfiguration>> GetAdminConfigurations(const Context& ctx) override;
  // Replaces the configuration of its organisation or adds it if there is none. The ID in
  // `configuration` doesn't decide which row is meant.
  Result<> UpdateAdminConfiguration(const Context& ctx, const models::AdminConfiguration& configuration) override;
  Result<> DeleteAdminConfiguration(const Context& ctx, int64_t orgID) override;

  // provenances.cpp
  Result<models::Provenance> GetProvenance(const Context& ctx, const models::Provisionable& resource,
                                           int64_t orgID) override;
  Result<std::map<std::string, models::Provenance>> GetProvenances(const Context& ctx, int64_t orgID,
                                                                   std::string_view resourceType) override;
  Result<> SetProvenance(const Context& ctx, const models::Provisionable& resource, int64_t orgID,
                         const models::Provenance& provenance) override;
  Result<> DeleteProvenance(const Context& ctx, const models::Provisionable& resource, int64_t orgID) override;

  // alert_configurations.cpp
  Result<models::AlertConfiguration> GetLatestAlertmanagerConfiguration(const Context& ctx, int64_t orgID) override;
  Result<std::vector<models::AlertConfiguration>> GetAllLatestAlertmanagerConfiguration(const Context& ctx) override;
  // `callback` may be empty. It runs before the commit, so what it does outside the database isn't
  // undone if the commit fails.
  Result<> SaveAlertmanagerConfigurationWithCallback(const Context& ctx,
                                                     const models::SaveAlertmanagerConfigurationCmd& command,
                                                     const SaveCallback& callback) override;
  // Saves only if the newest configuration still has the hash in `FetchedConfigurationHash`, and
  // returns ErrConfigurationHashMismatch otherwise. The caller then has to fetch it again before
  // another attempt.
  Result<> UpdateAlertmanagerConfiguration(const Context& ctx,
                                           const models::SaveAlertmanagerConfigurationCmd& command) override;

  // images.cpp
  Result<models::Image> GetImage(const Context& ctx, std::string_view token) override;
  // Missing or expired images are no error: their tokens are listed in the result beside the
  // images that were found.
  Result<FoundImages> GetImages(const Context& ctx, const std::vector<std::string>& tokens) override;
  // An ID of 0 means a new image, which gets its token and times here. The caller needs the
  // returned copy to learn them.
  Result<models::Image> SaveImage(const Context& ctx, models::Image image) override;
  // Returns how many images it has deleted.
  Result<int64_t> DeleteExpiredImages(const Context& ctx) override;

 private:
  /// The states of several evaluations, all or none.
  Result<> SaveInstanceRows(const Context& ctx, const std::vector<std::vector<InstanceRow>*>& evaluations);
  /// Like `EndAlertInstances`. Returns how many it has deleted.
  Result<int64_t> EndInstances(sqlstore::DBSession& session, int64_t orgID, const std::vector<std::string>& ruleUIDs,
                               const std::optional<Time>& until) const;
  /// Reads the states of several rules.
  void ReadInstances(const Context& ctx, const std::vector<InstancesOfRule*>& rules);

  const setting::UnifiedAlertingSettings& cfg;
  db::DB& db;
  // A copy, unlike its neighbours, so the logger that was passed in may go away.
  const log::Logger logger;
  dashboards::FolderService& folderService;
  accesscontrol::AccessControl& accessControl;
  dashboards::DashboardService& dashboardService;
  guardian::Guardians& guardians;
  const tasks::Clock& clock;
  // Joins the states of several evaluations into one transaction. What it gets are pointers to
  // vectors owned by the waiting callers.
  sqlstore::TransactionBatcher<std::vector<InstanceRow>> saveBatcher;
  // Declared after `db`, like the batcher above, because members are initialised in this order and
  // the callbacks of both use the database.
  sqlstore::TransactionBatcher<InstancesOfRule> readBatcher;
};

}  // namespace lumeris::ngalert::store
