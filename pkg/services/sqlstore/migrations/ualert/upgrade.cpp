/*
 * Turns legacy dashboard alerts into rules with folders and silences, and stores the alert manager
 * configurations made from the old notification channels. Add collects rules and silences in
 * memory; the set-up of contact points then works on the collected rules, which are inserted only
 * afterwards. Rules and contact points draw their uids from one set. The first error ends the run,
 * except for the silence files, which are written last and whose failure is only logged.
 */
#include <map>
#include <vector>

#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/alertmanager_config.h"
#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"
#include "pkg/services/sqlstore/migrations/ualert/rules.h"
#include "pkg/services/sqlstore/migrations/ualert/silences.h"
#include "pkg/services/sqlstore/migrations/ualert/uid_set.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {
namespace {

/// One run of the upgrade.
class Upgrade {
 public:
  static Result<> Run(brelko::Session& session, const migrator::Migrator& mg, ContactPointFactories factories) {
    // The folder helper is made before the object, since making it can fail and a constructor
    // cannot return a Result.
    return Upgrade(session, mg, TRY(FolderHelper::New(session, mg))).Run(factories);
  }

 private:
  Upgrade(brelko::Session& session, const migrator::Migrator& mg, FolderHelper folders)
      : session(session),
        mg(mg),
        now(mg.Now()),
        folders(std::move(folders)),
        seenUIDs(mg.GetDialect().SupportEngine()) {}

  Result<> Run(ContactPointFactories factories) {
    const std::vector<DashAlert> alerts = TRY(SlurpDashAlerts(session));
    mg.Logger().Info("alerts found to migrate", "alerts", alerts.size());
    const UIDLookup dataSourceUIDs = TRY(SlurpDSIDs(session));
    for (const DashAlert& alert : alerts) {
      TRY_OR(Add(alert, dataSourceUIDs), errors::Of(MigrationError{alert.Id, error}));
    }
    // Takes the rules before they are inserted, so that what is changed in them here still reaches
    // their rows.
    const auto configs = TRY(SetupAlertmanagerConfigs(session, mg, factories, seenUIDs, rules));
    TRY(InsertRules());
    for (const auto& [orgID, config] : configs) {
      TRY(session.Insert(
          AlertConfiguration{.OrgID = orgID, .AlertmanagerConfiguration = config, .CreatedAt = now.Unix()}));
    }
    WriteSilences();
    return {};
  }

  Result<> Add(const DashAlert& alert, const UIDLookup& dataSourceUIDs) {
    Condition condition = TRY(TransConditions(alert.ParsedSettings, alert.OrgId, dataSourceUIDs));
    // Only these columns are read, so FolderForRule must not rely on any other field of the
    // dashboard.
    session.Cols("id, uid, org_id, folder_id, has_acl, title");
    const auto dashboard = TRY_OR(
        session.Get<models::Dashboard>("org_id=? AND uid=?", alert.OrgId, alert.DashboardUID),
        errors::Format("failed to get dashboard %s under organisation %d: %w", alert.DashboardUID, alert.OrgId, error));
    if (!dashboard) {
      return errors::Format("dashboard with UID %q and id %d not found under organisation %d", alert.DashboardUID,
                            alert.DashboardId, alert.OrgId);
    }
    std::string folderUID = TRY(folders.FolderForRule(*dashboard, alert));
    if (folderUID.empty()) {
      return errors::New("empty folder identifier");
    }
    std::string uid = TRY_OR(seenUIDs.GenerateUid(), errors::Format("failed to migrate alert rule: %w", error));
    AlertRule rule = TRY(MakeAlertRule(std::move(condition), alert, std::move(uid), std::move(folderUID), now));
    for (auto& silence : SilencesFor(rule, alert, now)) {
      silences[alert.OrgId].push_back(std::move(silence));
    }
    rules.push_back({alert.Id, std::move(rule), alert.ParsedSettings.Notifications});
    return {};
  }

  Result<> InsertRules() {
    for (MigratedRule& migrated : rules) {
      TRY_OR(Insert(migrated.Rule), errors::Of(MigrationError{migrated.AlertID, error}));
    }
    return {};
  }

  Result<> Insert(AlertRule& rule) {
    // The savepoint confines a failed insert, after which Postgres would otherwise refuse all
    // further statements of the transaction. Whatever the failure, it is first taken for a title
    // already in use: a second rule "same" is tried again as "same" followed by its uid. If that
    // fails too, its error is returned.
    if (!session.InSavepoint([&] { return session.Insert(rule).Status(); })) {
      MakeTitleUnique(rule);
      TRY(session.Insert(rule));
    }
    // Made once the title is settled, so that the version has the title under which the rule was
    // stored.
    return session.Insert(rule.MakeVersion(now)).Status();
  }

  /// At the end, since nothing undoes it when the upgrade fails.
  void WriteSilences() const {
    for (const auto& [orgID, ofOrg] : silences) {
      if (const Result<> written = WriteSilencesFile(mg.Cfg(), orgID, ofOrg); !written) {
        mg.Logger().Error("alert migration error: failed to write silence file", "err", written.Err());
      }
    }
  }

  brelko::Session& session;
  const migrator::Migrator& mg;
  const Time now;
  FolderHelper folders;
  UidSet seenUIDs;
  std::vector<MigratedRule> rules;
  std::map<int64_t, Silences> silences;  ///< By organisation.
};

}  // namespace

Result<> DashAlertMigration::Exec(brelko::Session& session, migrator::Migrator& mg) {
  TRY_OR(Upgrade::Run(session, mg, factories),
         errors::Format("%w; set enabled = false in [unified_alerting] to start without it", error));
  return {};
}

}  // namespace lumeris::ualert
