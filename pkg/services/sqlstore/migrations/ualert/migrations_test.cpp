/*
 * Runs the alerting migrations against databases and checks the rows, log entries and files they
 * leave. A test inserts its rows, changes the configuration in `around`, and then calls `Migrate`
 * or, for migrations that are already logged, `RunAgain` with their ids. The fixture starts out
 * upgraded, with unified alerting on, so tests of switching off begin from a log that has the
 * upgrade in it.
 */
#include <set>

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/sandbox.h"
#include "brelko/engine.h"
#include "pkg/services/sqlstore/migrations/testkit/fixture.h"

namespace lumeris::ualert {
namespace {

using migrations::testkit::Lines;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using testing::UnorderedElementsAre;

// Literals of their own, so that a changed id in the code makes tests fail. An installation with
// the old id in its log would otherwise run the migration a second time.
const std::string Upgrade = "move dashboard alerts to unified alerting";
const std::string SecondPass = "clone move dashboard alerts to unified alerting";
const std::string PanelLinks = "update dashboard_uid and panel_id from existing annotations";
const std::string DefaultFolders = "create default alerting folders";
const std::string GroupIndex = "update group index for alert rules";

// What tests vary in a rule. `Annotations` is pasted into the statement as SQL, so a JSON text
// brings its own single quotes while NULL stands bare.
struct Rule {
  int ID = 0;
  int OrgID = 1;
  std::string Folder = "f";
  int Index = 1;
  std::string Annotations = "NULL";
};

class AlertingMigrationsTest : public migrations::testkit::MigrationTest {
 protected:
  // Keeps the file work of the roll-back inside the test's own folder. `data` is already
  // initialised when this body runs.
  AlertingMigrationsTest() { around.Cfg.DataPath = data.Path(); }

  void GiveRules(const std::vector<Rule>& rules) {
    Lines rows;
    // The uid and title derive from the id: rule 9 gets uid9 and title9. Each rule starts at
    // version 4 in a group called "group", with an update time in 2016, so later checks can tell
    // which rules a migration has written.
    for (const Rule& rule : rules) {
      rows.push_back(text::Format("%d, 'uid%d', 'title%d', %d, '%s', %d, %s, ", rule.ID, rule.ID, rule.ID, rule.OrgID,
                                  rule.Folder, rule.Index, rule.Annotations) +
                     R"('group', 4, 'B', '[{"refId":"A"}]', 300000000000, '{"team":"x"}', '2016-01-02 03:04:05')");
    }
    Insert("alert_rule",
           "id, uid, title, org_id, namespace_uid, rule_group_idx, annotations, "
           "rule_group, version, `condition`, data, `for`, labels, updated",
           rows);
  }

  void SwitchOffUnifiedAlerting(bool legacy) {
    around.Cfg.UnifiedAlerting.Enabled = false;
    // Set either way, because a legacy setting that is absent counts as on.
    around.Cfg.LegacyAlerting.Enabled = legacy;
  }

  const testkit::TempFolder data;
};
ON_ALL_DATABASES(AlertingMigrationsTest);

// Legacy alerting is on here, yet there is no refusal: `RunAgain` takes the upgrade out of the
// log, and without its entry there is nothing to roll back.
TEST_P(AlertingMigrationsTest, NothingRunsWhileItIsSwitchedOff) {
  SwitchOffUnifiedAlerting(true);
  const Lines ids{Upgrade, SecondPass, PanelLinks, DefaultFolders, GroupIndex};
  ASSERT_OK(RunAgain(ids));
  EXPECT_THAT(LoggedIDs(), Not(Contains(testing::AnyOfArray(ids))));
}

TEST_P(AlertingMigrationsTest, SwitchingOffKeepsTheRulesUnlessForced) {
  GiveRules({{.ID = 1}});

  SwitchOffUnifiedAlerting(true);
  EXPECT_FAILS(Migrate(),
               "Lumeris has already been migrated to Unified Alerting.\n"
               "Any alert rules created while using Unified Alerting will be deleted by rolling back.\n\n"
               "Set force_migration=true in your zephrin.ini and restart Lumeris to roll back and delete Unified "
               "Alerting configuration data.");
  // The refusal comes while migrations are being registered, so the step that would take this
  // entry out hasn't run.
  EXPECT_THAT(LoggedIDs(), Contains(PanelLinks));

  // With both kinds of alerting off, even a forced migration doesn't roll back.
  SwitchOffUnifiedAlerting(false);
  around.Cfg.ForceMigration = true;
  ASSERT_OK(Migrate());
  // The entry for the panel links is gone, so they are filled again once unified alerting returns.
  // The substring would also match "undo ..." and so shows that the step which removed the entry
  // isn't logged itself.
  EXPECT_THAT(LoggedIDs(), testing::AllOf(Contains(Upgrade), Not(Contains(HasSubstr(PanelLinks)))));
  EXPECT_THAT(Rows("SELECT id FROM alert_rule"), ElementsAre("1"));
}

TEST_P(AlertingMigrationsTest, AForcedRollBackDeletesWhatBelongsToUnifiedAlerting) {
  GiveRules({{.ID = 1}});
  // The first is marked by its creator, -8, as made by a migration, the second belongs to a user.
  // Only the first may go, along with its permission entry.
  InsertDated("dashboard", "id, created_by, title, org_id, version, slug, data",
              {"1, -8, 'made', 1, 1, '', '{}'", "2, 7, 'own', 1, 1, '', '{}'"});
  InsertDated("dashboard_acl", "org_id, dashboard_id, user_id", {"1, 1, 7", "1, 2, 7"});
  InsertDated("kv_store", "org_id, namespace, `key`, value", {"1, 'alertmanager', 'k', ''", "1, 'other', 'k', ''"});
  const std::string alerting = data.Path() + "/alerting";
  MUST(os::MakeDirectories(alerting + "/1"));
  // Only the silences in an organisation's folder are to be deleted. The notifications beside them
  // and the file directly under alerting have to survive.
  for (const char* file : {"/1/silences", "/1/notifications", "/silences"}) {
    MUST(os::WriteFile(alerting + file, ""));
  }

  SwitchOffUnifiedAlerting(true);
  around.Cfg.ForceMigration = true;
  ASSERT_OK(Migrate());
  EXPECT_THAT(Rows("SELECT id FROM alert_rule"), IsEmpty());
  EXPECT_THAT(Rows("SELECT title FROM dashboard"), ElementsAre("own"));
  EXPECT_THAT(Rows("SELECT dashboard_id FROM dashboard_acl WHERE org_id = 1"), ElementsAre("2"));
  EXPECT_THAT(Rows("SELECT namespace FROM kv_store"), ElementsAre("other"));
  EXPECT_FAILS(os::Stat(alerting + "/1/silences"), os::ErrNotExist);
  EXPECT_OK(os::Stat(alerting + "/1/notifications"));
  EXPECT_OK(os::Stat(alerting + "/silences"));
  // The entry of the upgrade is gone, and the roll-back, whose id would match too, leaves none.
  // That of the second pass stays, so it won't run again.
  EXPECT_THAT(Rows("SELECT migration_id FROM migration_log WHERE migration_id LIKE '%unified alerting%'"),
              ElementsAre(SecondPass));

  // Both entries were removed by the roll-back run, so switching on again repeats both migrations.
  around.Cfg.UnifiedAlerting.Enabled = true;
  ASSERT_OK(Migrate());
  EXPECT_THAT(LoggedIDs(), testing::IsSupersetOf({Upgrade, PanelLinks}));
}

TEST_P(AlertingMigrationsTest, RulesAreLinkedToThePanelsInTheirAnnotations) {
  // Rule 1 has a sign that the parser accepts, rule 3 a panel without a dashboard, rule 4 an empty
  // uid, which still counts as present. Rule 5 holds a JSON null and rule 6 an SQL one. Rule 7 has
  // no dashboard either, but its panel id isn't an integer, and that alone is an error.
  GiveRules({{.ID = 1, .Annotations = R"('{"__dashboardUid__":"abc","__panelId__":"+12"}')"},
             {.ID = 2, .Annotations = R"('{"__dashboardUid__":"abc"}')"},
             {.ID = 3, .Annotations = R"('{"__panelId__":"12"}')"},
             {.ID = 4, .Annotations = R"('{"__dashboardUid__":""}')"},
             {.ID = 5, .Annotations = "'null'"},
             {.ID = 6},
             {.ID = 7, .Annotations = R"('{"__panelId__":"12.0"}')"}});
  const std::string links =
      "SELECT id, dashboard_uid, panel_id FROM alert_rule WHERE dashboard_uid IS NOT NULL OR panel_id IS NOT NULL";

  EXPECT_FAILS(RunAgain({PanelLinks}), HasSubstr("the __panelId__ annotation does not contain a valid Panel ID: "));
  // Rules before the bad one may have been updated already. That no link remains shows that a
  // failed migration is undone as a whole.
  EXPECT_THAT(Rows(links), IsEmpty());

  Exec("DELETE FROM alert_rule WHERE id = 7");
  // A failed migration isn't logged, so a plain run picks it up again.
  ASSERT_OK(Migrate());
  // Columns are joined by spaces, and a null shows as nothing: rule 2 has no panel, rule 4 an
  // empty uid and no panel.
  EXPECT_THAT(Rows(links), UnorderedElementsAre("1 abc 12", "2 abc ", "4  "));
}

TEST_P(AlertingMigrationsTest, OrganisationsWithoutFoldersGetOne) {
  InsertDated("org", "id, version, name", {"1, 0, 'has one'", "2, 0, 'disabled'", "3, 0, 'has none'"});
  // Organisation 3 has a dashboard but no folder, so it still needs one. Organisation 2 has
  // neither and is passed over because alerting is disabled for it.
  InsertDated("dashboard", "org_id, is_folder, title, version, slug, data",
              {"1, TRUE, 'folder', 1, '', '{}'", "3, FALSE, 'dashboard', 1, '', '{}'"});
  around.Cfg.UnifiedAlerting.DisabledOrgs = {2};

  ASSERT_OK(RunAgain({DefaultFolders}));
  // The uid is generated, so the test takes it from the log to build the expected rows.
  const std::string uid = log.Find("created the default folder for alerting").at(0).at("folder_uid");
  const std::string model = text::Format(R"({"title":"General Alerting","uid":"%s","version":1})", uid);
  EXPECT_THAT(Rows("SELECT id, org_id, uid, title, slug, version, folder_id, vesk_id, updated_by, data FROM dashboard "
                   "WHERE created_by = -8 AND is_folder AND NOT has_acl AND plugin_id = ''"),
              ElementsAre("3 3 " + uid + " General Alerting general-alerting 1 0 0 -8 " + model));
  // The folder also gets its first version, with 0 as the parent.
  EXPECT_THAT(Rows("SELECT dashboard_id, parent_version, version, created_by, data FROM dashboard_version"),
              ElementsAre("3 0 1 -8 " + model));
}

TEST_P(AlertingMigrationsTest, RulesAreNumberedWithinTheirGroups) {
  // Not inserted in the order of ids, which must decide: 5, 7 and 9 become 1, 2 and 3. Rule 10 in
  // another folder and rule 11 in another organisation start their own groups at 1.
  GiveRules({{.ID = 5},
             {.ID = 9, .Annotations = R"('{"a":"b"}')"},
             {.ID = 7, .Index = 2},
             {.ID = 10, .Folder = "other"},
             {.ID = 11, .OrgID = 2}});

  ASSERT_OK(RunAgain({GroupIndex}));
  EXPECT_THAT(Rows("SELECT id, rule_group_idx, version FROM alert_rule ORDER BY id"),
              ElementsAre("5 1 4", "7 2 4", "9 3 5", "10 1 4", "11 1 4"));
  // Only rule 9 has been written, and its labels have survived the update.
  EXPECT_THAT(Rows("SELECT id, labels FROM alert_rule WHERE updated > '2017-01-01'"), ElementsAre(R"(9 {"team":"x"})"));
  EXPECT_THAT(
      Rows("SELECT rule_org_id, rule_uid, rule_namespace_uid, rule_group, rule_group_idx, parent_version, version, "
           "title, `condition`, data, interval_seconds, no_data_state, exec_err_state, `for`, annotations, labels "
           "FROM alert_rule_version"),
      ElementsAre(R"(1 uid9 f group 3 4 5 title9 B [{"refId":"A"}] 60 NoData Alerting 300000000000 {"a":"b"} {})"));

  // The first run had a rule to change and so didn't log this message.
  ASSERT_OK(RunAgain({GroupIndex}));
  EXPECT_EQ(log.Find("No rules to upgrade group index").size(), 1u);
}

TEST_P(AlertingMigrationsTest, ContactPointsWithTheSameUIDBecomeSeparate) {
  // The rest stays as it is written, whatever the order of keys, the form of numbers and the white space.
  const auto document = [](std::string_view name, std::string_view uid) {
    // The last contact point takes the given name and uid. The first receiver has two empty uids,
    // which aren't to be treated as duplicates.
    return text::Format(
        R"({"unknown": [1.50, 1e2], "alertmanager_config": {"receivers": [)"
        R"({"name": "a", "zephrin_managed_receiver_configs": [{"uid": "a", "name": "a"}, {"uid": ""}, {"uid": ""}]},)"
        R"({"zephrin_managed_receiver_configs": [{"uid": "b", "name": "c"}, {"name": %q, "z": "\u00e9", "uid": %q, )"
        R"("secureSettings": {"password": "c2VjcmV0"}}], "name": "\"all\""}]}})",
        name, uid);
  };
  // The uid "a" is also used in the first receiver, so it has to change. "A" differs from it by
  // case and counts as another uid.
  const std::string twins = document("a", "a");
  const std::string separate = document("a", "A");
  // Organisation 1 has two configurations, and the older one stays although its uids clash. The
  // text that isn't JSON must neither change nor stop the migration.
  const std::pair<int, std::string> configurations[]{{1, twins}, {2, twins}, {1, separate}, {3, "no JSON"}, {4, twins}};
  for (const auto& [orgID, configuration] : configurations) {
    // Bound as parameters, since MySQL would take the backslashes in a literal as escapes.
    MUST(
        store->Engine().NewSession().Exec("INSERT INTO alert_configuration (org_id, alertmanager_configuration, "
                                          "configuration_version, created_at) VALUES (?, ?, 'v1', 1)",
                                          orgID, configuration));
  }

  ASSERT_OK(RunAgain({"separate contact points with the same uid"}));
  const Lines rows = Rows("SELECT alertmanager_configuration FROM alert_configuration ORDER BY id");
  ASSERT_EQ(rows.size(), 5u);
  // Starts with the uids in use, so a new one must differ from these and from the one made for the
  // other organisation.
  std::set<std::string> uids{"a", "b"};
  for (const size_t changed : {1, 4}) {
    const json::Value receiver = MUST(json::Parse(rows[changed]))["alertmanager_config"]["receivers"].At(1);
    const std::string uid = receiver["zephrin_managed_receiver_configs"].At(1)["uid"].String();
    EXPECT_TRUE(uids.insert(uid).second) << uid;
    // The contact point with the new uid also takes the name of its receiver, which is "all" in
    // quotes. Comparing the texts shows that nothing else was rewritten.
    EXPECT_EQ(rows[changed], document("\"all\"", uid));
  }
  EXPECT_THAT(rows, ElementsAre(twins, testing::_, separate, "no JSON", testing::_));
}

}  // namespace
}  // namespace lumeris::ualert
