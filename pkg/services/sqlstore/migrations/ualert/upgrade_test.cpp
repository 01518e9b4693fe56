/*
 * Seeds organisations, dashboards, legacy alerts and channels with plain SQL, runs the move to
 * unified alerting over them, and reads rules, folders, permissions, contact points and silence
 * files back. Dashboards and channels are referred to by ids that follow from the order of
 * insertion, so a change of that order changes what the alerts point to. UpgradeTest starts from a
 * migrated database and repeats single migrations by their ids; OldUpgradeTest stops before the
 * move and then migrates to the end. Tests of failures also check that nothing was left behind
 * before they try again.
 */
#include <set>

#include "alertmanager/silence/silencepb/silence.h"
#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/sqlstore/migrations/testkit/fixture.h"
#include "pkg/util/encryption.h"

namespace lumeris::ualert {
namespace {

using migrations::testkit::Lines;
using ngalert::definitions::PostableUserConfig;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Migrations are found by these ids, so the texts must match the registered ones letter for
// letter.
const std::string Move = "move dashboard alerts to unified alerting";
// Despite its id, this step is used below for configurations and silence files that belong to no
// organisation.
const std::string Repair = "clone move dashboard alerts to unified alerting";

// A row of the legacy alert table. DashboardID is the place of the dashboard in the order of
// insertion, so 2 is "Open" and 6 the one of organisation 2.
struct Alert {
  std::string Name;
  int DashboardID = 0;
  std::string Settings = "{}";
  std::string State = "ok";
  int OrgID = 1;
};

/// An installation that has used legacy alerting.
class UpgradeTest : public migrations::testkit::MigrationTest {
 protected:
  explicit UpgradeTest(Start start = Start::Migrated) : MigrationTest(start) {
    around.Cfg.DataPath = data.Path();
    // Stops short of the move, so that the alerts a test gives later are still there for it to
    // find.
    if (start == Start::Empty) {
      MigrateUpTo(Move);
    }
    // Between them the dashboards cover the ways to a rule's folder: 1 is itself a folder, 2 lies
    // in none, 3 has permissions of its own, 4 lies in folder 1, and 5 names a folder 99 that does
    // not exist. Number 6, in organisation 2, already has the title that the upgrade wants for its
    // general folder.
    InsertDated("org", "id, version, name", {"1, 0, 'one'", "2, 0, 'two'"});
    // The dashboards get the ids from 1 on.
    InsertDated(
        "dashboard", "org_id, uid, title, folder_id, is_folder, has_acl, version, slug, data",
        {"1, 'ops', 'Ops', 0, TRUE, FALSE, 1, '', '{}'", "1, 'open', 'Open', 0, FALSE, FALSE, 1, '', '{}'",
         "1, 'secret', 'Secret', 0, FALSE, TRUE, 1, '', '{}'", "1, 'inside', 'Inside', 1, FALSE, FALSE, 1, '', '{}'",
         "1, 'lost', 'Lost', 99, FALSE, FALSE, 1, '', '{}'",
         "2, 'open', 'General Alerting', 0, FALSE, FALSE, 1, '', '{}'"});
    // The entries of dashboard 3 name user 7 and the editors but not the viewers, so viewers must
    // have no permissions on the folder made for its rules.
    InsertDated("dashboard_acl", "org_id, dashboard_id, user_id, role, permission",
                {"1, 3, 7, NULL, 4", "1, 3, NULL, 'Editor', 2"});
  }

  void GiveAlerts(const std::vector<Alert>& alerts) {
    Lines rows;
    for (const Alert& alert : alerts) {
      // State goes before Settings here, as in the column list, though the struct has them the
      // other way round. The texts are put between single quotes as they are, so they must not
      // contain any.
      rows.push_back(text::Format("%d, %d, '%s', '%s', '%s', ", alert.OrgID, alert.DashboardID, alert.Name, alert.State,
                                  alert.Settings) +
                     "300000000000, 60, 4, 'hot', 0, 1, '', FALSE, '', '2016-01-02 03:04:05', 0");
    }
    InsertDated("alert",
                "org_id, dashboard_id, name, state, settings, `for`, frequency, panel_id, message, version, handler, "
                "severity, silenced, execution_error, new_state_date, state_changes",
                rows);
  }

  /// Each is its name, type, uid, whether it is a default, settings and secure settings.
  void GiveChannels(Lines channels) {
    // All channels belong to organisation 1 and, like the dashboards, get ids from 1 on in their
    // order.
    for (std::string& channel : channels) {
      channel = "1, " + channel;
    }
    InsertDated("alert_notification", "org_id, name, type, uid, is_default, settings, secure_settings", channels);
  }

  std::string Encrypted(std::string_view value) const {
    // The form in which secure settings are stored: encrypted with the configured key, then in
    // base64.
    return crypto::Base64Encode(MUST(util::Encrypt(value, around.Cfg.SecretKey)));
  }

  std::string Decrypted(std::string_view value) const {
    return MUST(util::Decrypt(MUST(crypto::Base64Decode(value)), around.Cfg.SecretKey));
  }

  /// From now on the permissions are in managed roles alone.
  void SwitchToAccessControl() {
    // These must run before the deletions below, since they make the managed roles from the
    // entries that are then removed.
    ASSERT_OK(RunAgain({"dashboard permissions", "dashboard permissions uid scopes",
                        "managed folder permissions alert actions migration"}));
    Exec("DELETE FROM dashboard_acl WHERE org_id > 0");
    Exec("UPDATE dashboard SET has_acl = FALSE");
  }

  /// "cpu in Ops" for each rule.
  Lines Rules() {
    Lines rules;
    // The join drops a rule whose folder is missing or belongs to another organisation, so the
    // number of lines also shows that each rule has a real folder.
    for (const std::string& rule :
         Rows("SELECT r.title, 'in', d.title FROM alert_rule r JOIN dashboard d ON d.uid = r.namespace_uid "
              "AND d.org_id = r.org_id AND d.is_folder ORDER BY r.id")) {
      rules.push_back(rule);
    }
    return rules;
  }

  /// "editor: alert.rules:read ..." for each managed role with permissions on the folder.
  std::map<std::string, std::set<std::string>> Permissions(const std::string& folderTitle) {
    std::map<std::string, std::set<std::string>> permissions;
    // MySQL by default reads || as a logical or, so there the scope is put together with CONCAT.
    for (const std::string& row : Rows(text::Format(
             "SELECT r.name, p.action FROM permission p JOIN role r ON r.id = p.role_id JOIN dashboard d "
             "ON p.scope = %s AND d.org_id = r.org_id WHERE d.title = '%s'",
             database->IsMySQL() ? "CONCAT('folders:uid:', d.uid)" : "'folders:uid:' || d.uid", folderTitle))) {
      // The columns of a row are parted by a space, and neither the role nor the action contains
      // one, so the first space is the border.
      const auto [role, action, found] = text::Cut(row, " ");
      permissions[std::string(role)].emplace(action);
    }
    return permissions;
  }

  Lines SilencesOf(int orgID) {
    Lines silences;
    const std::string file = MUST(os::ReadFile(text::Format("%s/alerting/%d/silences", data.Path(), orgID)));
    for (const auto& [id, silence] : MUST(alertmanager::silencepb::DecodeState(file))) {
      // A line has the matchers and the whole hours from start to expiry; 8784 of them, for
      // instance, are 366 days.
      silences.push_back(
          text::Join(silence.Silence->Matchers, ",",
                     [](const auto& matcher) { return text::Concat(matcher.Name, "=", matcher.Pattern); }) +
          " for " + std::to_string((silence.ExpiresAt - silence.Silence->StartsAt) / 1h));
    }
    return silences;
  }

  const testkit::TempFolder data;
};
ON_ALL_DATABASES(UpgradeTest);

// "b" and "e" are on the same dashboard and must share the one folder made for it. "f" is in
// organisation 2, so its folder must be there too.
const std::vector<Alert> OneForEachFolder{{"a", 2}, {"b", 3}, {"c", 4}, {"d", 5}, {"e", 3}, {"f", 6, "{}", "ok", 2}};

TEST_P(UpgradeTest, WithoutAccessControlFoldersGetThePermissionEntries) {
  around.Cfg.RBACEnabled = false;
  GiveAlerts(OneForEachFolder);
  // For a dashboard in a folder the folder's entries count too, and of two entries for a user the stronger.
  InsertDated("dashboard", "org_id, uid, title, folder_id, is_folder, has_acl, version, slug, data",
              {"1, 'deep', 'Deep', 1, FALSE, TRUE, 1, '', '{}'"});
  // The new dashboard is number 7 and lies in folder 1. User 7 has permission 1 on the dashboard
  // and 2 on the folder, so 2 is expected on the new folder.
  InsertDated("dashboard_acl", "org_id, dashboard_id, user_id, permission", {"1, 7, 7, 1", "1, 1, 7, 2"});
  GiveAlerts({{"g", 7}});

  ASSERT_OK(RunAgain({Move}));
  // "a" has no folder and "d" a missing one, so both go to the general folder. The title of the
  // one in organisation 2 has something added, because dashboard 6 already uses the plain title.
  EXPECT_THAT(Rules(), ElementsAre("a in General Alerting", "b in Secret Alerts - secret", "c in Ops",
                                   "d in General Alerting", "e in Secret Alerts - secret",
                                   testing::StartsWith("f in General Alerting "), "g in Deep Alerts - deep"));
  // Folders made by the upgrade are told from others by their created_by of -8. A NULL column
  // leaves two spaces in a row, as in "1 7  4", where the entry has a user but no role.
  EXPECT_THAT(Rows("SELECT d.title, a.org_id, a.user_id, a.role, a.permission FROM dashboard_acl a JOIN dashboard d "
                   "ON d.id = a.dashboard_id WHERE d.created_by = -8 AND d.has_acl"),
              UnorderedElementsAre("Secret Alerts - secret 1 7  4", "Secret Alerts - secret 1  Editor 2",
                                   "Deep Alerts - deep 1 7  2", "Deep Alerts - deep 1  Editor 2",
                                   "Deep Alerts - deep 1  Viewer 1"));
  // With access control off the upgrade must not write managed permissions.
  EXPECT_THAT(Permissions("General Alerting"), IsEmpty());
}

TEST_P(UpgradeTest, WithAccessControlFoldersGetTheManagedPermissions) {
  SwitchToAccessControl();
  GiveAlerts(OneForEachFolder);

  ASSERT_OK(RunAgain({Move}));
  // Unlike the case without access control, the rule of the dashboard with the missing folder gets
  // a folder named after that dashboard, not the general one.
  EXPECT_THAT(Rules(),
              ElementsAre("a in General Alerting", "b in Secret Alerts - secret", "c in Ops", "d in Lost Alerts - lost",
                          "e in Secret Alerts - secret", testing::StartsWith("f in General Alerting ")));

  // "Ops" was there before the upgrade, so its permissions come from its entries, by other code.
  const std::string editor = "managed:builtins:editor:permissions";
  const std::string viewer = "managed:builtins:viewer:permissions";
  auto defaults = Permissions("Ops");
  EXPECT_THAT(defaults[viewer], ElementsAre("alert.rules:read", "dashboards:read", "folders:read"));
  EXPECT_THAT(defaults[editor], testing::IsSupersetOf({"alert.rules:write", "dashboards:write", "folders:write"}));
  EXPECT_EQ(Permissions("General Alerting"), defaults);

  auto restricted = Permissions("Secret Alerts - secret");
  // Just two roles, that of the editors and that of user 7, so the viewers are shut out as they
  // were from dashboard 3.
  EXPECT_EQ(restricted.size(), 2u);
  EXPECT_EQ(restricted[editor], defaults[editor]);
  EXPECT_THAT(restricted["managed:users:7:permissions"],
              testing::IsSupersetOf({"alert.rules:delete", "folders.permissions:write", "folders:read"}));
}

/// An installation whose last version knew neither unified alerting nor access control.
class OldUpgradeTest : public UpgradeTest {
 protected:
  OldUpgradeTest() : UpgradeTest(Start::Empty) {}
};
ON_ALL_DATABASES(OldUpgradeTest);

// Here the move runs while permissions are still entries, and the later migrations turn them into
// managed roles. The outcome must be the same as if the move had written the roles itself: the
// general folder is as open as "Ops", and the restricted one stays closed to viewers.
TEST_P(OldUpgradeTest, LaterMigrationsTakeOverThePermissionEntries) {
  GiveAlerts(OneForEachFolder);

  ASSERT_OK(Migrate());
  EXPECT_EQ(Rules().size(), OneForEachFolder.size());
  auto defaults = Permissions("Ops");
  EXPECT_EQ(Permissions("General Alerting"), defaults);
  auto restricted = Permissions("Secret Alerts - secret");
  EXPECT_EQ(restricted["managed:builtins:editor:permissions"], defaults["managed:builtins:editor:permissions"]);
  EXPECT_THAT(restricted, testing::Contains(testing::Key("managed:users:7:permissions")));
  EXPECT_THAT(restricted, testing::Not(testing::Contains(testing::Key("managed:builtins:viewer:permissions"))));
}

TEST_P(UpgradeTest, RulesStandForTheirAlerts) {
  // Two alerts with one name on one dashboard, to force a clash of titles. The first keeps its
  // state on errors, the second on missing data, and the second is also paused.
  GiveAlerts({{"same", 2, R"({"alertRuleTags":{"team":"db"},"executionErrorState":"keep_state"})"},
              {"same", 2, R"({"noDataState":"keep_state"})", "paused"}});

  // The second migration fills dashboard_uid and panel_id, which are read below, from the
  // annotations of the rules.
  ASSERT_OK(RunAgain({Move, "update dashboard_uid and panel_id from existing annotations"}));
  const Lines uids = Rows("SELECT uid FROM alert_rule ORDER BY id");
  ASSERT_EQ(uids.size(), 2u);
  // The second rule finds its title taken, so its uid is added to title and group. Keeping the
  // last state on errors becomes Error, as for the first rule, while an alert without that setting
  // gets Alerting. For missing data both end as NoData.
  EXPECT_THAT(
      Rows("SELECT title, rule_group, rule_group_idx, version, `condition`, interval_seconds, `for`, "
           "no_data_state, exec_err_state, dashboard_uid, panel_id FROM alert_rule ORDER BY id"),
      ElementsAre("same same 1 1 A 60 300000000000 NoData Error open 4",
                  text::Format("same %s same %s 1 1 A 60 300000000000 NoData Alerting open 4", uids[1], uids[1])));
  // The version must have the changed title too. Its labels are empty although the rule has some.
  EXPECT_THAT(Rows("SELECT rule_uid, version, title, labels FROM alert_rule_version ORDER BY id"),
              ElementsAre(uids[0] + " 1 same {}", text::Format("%s 1 same %s {}", uids[1], uids[1])));
  EXPECT_THAT(Rows("SELECT labels FROM alert_rule ORDER BY id"),
              ElementsAre(text::Format(R"({"rule_uid":"%s","team":"db"})", uids[0]),
                          text::Format(R"({"rule_uid":"%s"})", uids[1])));
  // Three silences for two rules: one for errors of the first, and for the second one without an
  // alertname, because it is paused, and one for missing data.
  EXPECT_THAT(SilencesOf(1),
              UnorderedElementsAre("alertname=DatasourceError,__alert_rule_uid__=" + uids[0] + " for 8784",
                                   "__alert_rule_uid__=" + uids[1] + " for 7300",
                                   "alertname=DatasourceNoData,__alert_rule_uid__=" + uids[1] + " for 8784"));
  // Organisation 2 has no alerts and so no silences, and not even a folder for them may appear.
  EXPECT_FAILS(os::Stat(data.Path() + "/alerting/2"), os::ErrNotExist);
}

// The title has 189 characters but 378 bytes, and a slug of it 378 letters, so limits by
// characters and by bytes are both tried. Since the dashboard has its own permissions, a folder is
// named after it, and the second alert of the same name needs a uid within its title as well.
TEST_P(UpgradeTest, LongTitlesFitTheirColumns) {
  std::string longest;
  for (int i = 0; i < 189; ++i) {
    longest += "ß";  // Two letters in a slug.
  }
  InsertDated("dashboard", "org_id, uid, title, folder_id, is_folder, has_acl, version, slug, data",
              {text::Format("1, 'long', '%s', 0, FALSE, TRUE, 1, '', '{}'", longest)});
  GiveAlerts({{longest, 7}, {longest, 7}});

  ASSERT_OK(RunAgain({Move}));
  EXPECT_EQ(Rules().size(), 2u);
}

TEST_P(UpgradeTest, ChannelsBecomeContactPointsWithRoutes) {
  const std::string hook = R"({"url":"https://example.org/hook","password":"plain"})";
  // They get the ids 1 to 4. The quote in the second name becomes an underscore, so it clashes
  // with the third. The third has no uid, and its password is both in the plain and in the secure
  // settings.
  GiveChannels({
      "'ops', 'email', 'ops', TRUE, '{\"addresses\":\"ops@example.org\"}', NULL",
      text::Format("'d\"b', 'webhook', 'db', FALSE, '%s', '{}'", hook),
      text::Format("'d_b', 'webhook', NULL, FALSE, '%s', '{\"password\":\"%s\"}'", hook, Encrypted("secure")),
      "'gone', 'sensu', 'gone', FALSE, '{}', NULL",
  });
  // Channels are named by uid or by id. "default" names the default channel in both ways; "gone"
  // names a channel of a dropped type, an id that does not exist, and nothing at all, none of
  // which may stop the upgrade.
  GiveAlerts({{"none", 2},
              {"default", 2, R"({"notifications":[{"uid":"ops"},{"id":1}]})"},
              {"both", 2, R"({"notifications":[{"uid":"db"},{"id":3}]})"},
              {"gone", 2, R"({"notifications":[{"uid":"gone"},{"id":99},{}]})"}});

  ASSERT_OK(RunAgain({Move}));
  const std::string stored = Rows(
                                 "SELECT alertmanager_configuration FROM alert_configuration "
                                 "WHERE org_id = 1 AND configuration_version = 'v1' AND created_at > 0")
                                 .at(0);
  const auto config = MUST(json::Unmarshal<PostableUserConfig>(stored)).AlertmanagerConfig;
  EXPECT_EQ(config.Route->Receiver, "ops");
  EXPECT_THAT(config.Route->GroupByStr, ElementsAre("zephrin_folder", "alertname"));
  // The channel of type sensu is left out, so three receivers remain of four channels.
  ASSERT_EQ(config.Receivers.size(), 3u);
  const std::string second = config.Receivers[2].Name;
  // The third channel finds "d_b" taken and gets a suffix: the 4 characters of "d_b_" and 6 more
  // make 10.
  EXPECT_TRUE(second.starts_with("d_b_") && second.size() == 10) << second;
  Lines routes;
  for (const auto& route : config.Route->Routes) {
    // Without this the first route that matches would end the search, and an alert with several
    // contacts would reach only one of them.
    EXPECT_TRUE(route.Continue);
    routes.push_back(route.Receiver + " " + route.ObjectMatchers.at(0).String());
  }
  // The pattern includes the quotes around the name, so "d_b" does not also match the longer name
  // that begins with it.
  EXPECT_THAT(routes, ElementsAre(R"(ops __contacts__=~".*\"ops\".*")", R"(d_b __contacts__=~".*\"d_b\".*")",
                                  text::Format(R"(%s __contacts__=~".*\"%s\".*")", second, second)));

  Lines hooks;
  // Receiver 0 is the email channel, which has no password. For the other two the password must
  // have left the settings and be readable only after decryption, and where both kinds were given
  // the secure one counts.
  for (const auto& receiver : {config.Receivers[1], config.Receivers[2]}) {
    const auto& point = receiver.ZephrinManagedReceivers.at(0);
    EXPECT_EQ(point.Name, receiver.Name);
    EXPECT_THAT(MUST(json::Marshal(point.Settings)), R"({"url":"https://example.org/hook"})");
    hooks.push_back(Decrypted(point.SecureSettings.at("password")));
  }
  EXPECT_THAT(hooks, ElementsAre("plain", "secure"));

  Lines contacts;
  for (const std::string& labels : Rows("SELECT labels FROM alert_rule ORDER BY id")) {
    contacts.push_back(MUST(json::Parse(labels))["__contacts__"].String());
  }
  // An alert that names no channel, or just the default one, needs no label, since the root route
  // serves it. Once another channel is named the default must be listed as well. A label that is
  // absent reads as <nil>.
  EXPECT_THAT(contacts, ElementsAre("<nil>", "<nil>", text::Format(R"("d_b","%s","ops")", second), "<nil>"));
}

TEST_P(UpgradeTest, SeveralDefaultChannelsShareAReceiver) {
  const std::string settings = R"('{"addresses":"a@example.org"}', NULL)";
  // The first channel has the very name that the shared receiver of several defaults gets, so that
  // clash is tried too.
  GiveChannels(
      {"'autogen-contact-point-default', 'email', 'a', TRUE, " + settings, "'b', 'email', 'b', TRUE, " + settings});

  ASSERT_OK(RunAgain({Move}));
  const auto config = MUST(json::Unmarshal<PostableUserConfig>(
                               Rows("SELECT alertmanager_configuration FROM alert_configuration").at(0)))
                          .AlertmanagerConfig;
  EXPECT_EQ(config.Route->Receiver, "autogen-contact-point-default");
  EXPECT_EQ(config.Route->Routes.size(), 2u);
  ASSERT_EQ(config.Receivers.size(), 3u);
  EXPECT_EQ(config.Receivers[2].Name, "autogen-contact-point-default");
  std::set<std::string> uids;
  for (const auto& receiver : config.Receivers) {
    for (const auto& contactPoint : receiver.ZephrinManagedReceivers) {
      EXPECT_EQ(contactPoint.Name, receiver.Name);
      uids.insert(contactPoint.UID);
    }
  }
  // Each channel has one contact point in its own receiver and another in the shared one. Two
  // channels thus make 4, and no uid may be used twice.
  EXPECT_EQ(uids.size(), 4u);
}

TEST_P(UpgradeTest, WhatCannotBeMovedIsNamedAndStopsTheWholeUpgrade) {
  // This alert is sound and would give a rule, a folder and a silence, so their absence below
  // shows that the whole upgrade was undone.
  GiveAlerts({{"paused", 2, "{}", "paused"}});
  // Tries the move, checks that the message has both the cause and the way to start without
  // unified alerting, and looks for leftovers in the database and on disk. At the end it deletes
  // the bad row, so that the next case fails for its own reason alone.
  const auto expectRefused = [&](std::string_view table, const std::string& text) {
    EXPECT_FAILS(RunAgain({Move}),
                 testing::AllOf(HasSubstr(text), HasSubstr("set enabled = false in [unified_alerting]")));
    EXPECT_THAT(Rows("SELECT id FROM alert_rule UNION SELECT id FROM dashboard WHERE created_by = -8"), IsEmpty());
    EXPECT_FAILS(os::Stat(data.Path() + "/alerting"), os::ErrNotExist);
    Exec(text::Format("DELETE FROM %s WHERE name = 'bad'", table));
  };

  // An empty reason leaves the wording of the JSON error open, and only the part with the alert's
  // id is checked. The last alert is in organisation 1 but its dashboard in organisation 2, so it
  // is not found.
  const struct {
    Alert Bad;
    std::string Reason;
  } alerts[] = {
      {{"bad", 2, "no JSON"}, ""},
      {{"bad", 2, R"({"noDataState":"x"})"}, "unrecognized No Data setting x"},
      {{"bad", 6}, "dashboard with UID \"\" and id 6 not found under organisation 1"},
  };
  for (const auto& [alert, reason] : alerts) {
    GiveAlerts({alert});
    // The alert just given has the highest id, and the error must name it.
    const std::string id = Rows("SELECT MAX(id) FROM alert").at(0);
    expectRefused("alert", text::Format("failed to migrate alert %s: %s", id, reason));
  }

  // In turn an unknown type, a webhook without its url, settings that are a list instead of an
  // object, and a password that cannot be decrypted. Unlike the dropped type sensu, an unknown one
  // is an error.
  const std::pair<std::string, std::string> channels[] = {
      {"'bad', 'carrier-pigeon', 'x', FALSE, '{}', NULL", R"("bad": notifier carrier-pigeon is not supported)"},
      {"'bad', 'webhook', 'x', FALSE, '{}', NULL", R"(failed to validate receiver "bad" of type "webhook")"},
      {"'bad', 'webhook', 'x', FALSE, '[]', NULL", R"("bad": type assertion to map[string]interface{} failed)"},
      {R"('bad', 'webhook', 'x', FALSE, '{}', '{"password":"YWJj"}')", R"("bad": unable to compute salt)"},
  };
  for (const auto& [channel, reason] : channels) {
    GiveChannels({channel});
    expectRefused("alert_notification", reason);
  }
  // Of all the cases only the last has this cause, and it must be logged once, not again at each
  // level that passes it on.
  EXPECT_EQ(log.Find("unable to compute salt").size(), 1u);

  // With the bad rows gone, the same database can be upgraded after all the failed attempts.
  ASSERT_OK(Migrate());
  EXPECT_THAT(Rules(), ElementsAre("paused in Open Alerts - open"));
}

TEST_P(UpgradeTest, WhatIsBrokenOffIsDoneAtTheNextStart) {
  SwitchToAccessControl();
  GiveAlerts(OneForEachFolder);
  GiveChannels({R"('ops', 'email', 'ops', TRUE, '{"addresses":"ops@example.org"}', NULL)"});
  // What the upgrade has made, one row for each. The fixture adds no dashboard versions, so all of
  // them count as the upgrade's.
  const auto made = [this] {
    return Rows(
        "SELECT 'rule', title FROM alert_rule UNION ALL SELECT 'version', title FROM alert_rule_version "
        "UNION ALL SELECT 'folder', title FROM dashboard WHERE created_by = -8 "
        "UNION ALL SELECT 'version of folder', '' FROM dashboard_version");
  };

  // The upgrade writes to this table last of all.
  Exec("ALTER TABLE alert_configuration RENAME TO hidden");
  // By now rules, versions and folders have been written, so finding none of them shows that they
  // were rolled back with the failed step.
  EXPECT_FAILS(RunAgain({Move}), HasSubstr("alert_configuration"));
  EXPECT_THAT(made(), IsEmpty());
  Exec("ALTER TABLE hidden RENAME TO alert_configuration");

  ASSERT_OK(Migrate());
  // Six alerts give six rules and six versions. Their folders are four, each with a version: the
  // general ones of both organisations, that of dashboard 3, shared by two rules, and that of
  // dashboard 5.
  EXPECT_EQ(made().size(), 6u + 6u + 4u + 4u);
  // A start after a finished upgrade must add nothing.
  ASSERT_OK(Migrate());
  EXPECT_EQ(made().size(), 6u + 6u + 4u + 4u);
}

TEST_P(UpgradeTest, ItCanBeRolledBackAndDoneAgain) {
  SwitchToAccessControl();
  // Counted after the switch to access control, so that it holds just the permissions which a
  // roll-back must leave.
  const auto before = Rows("SELECT COUNT(*) FROM permission");
  GiveAlerts(OneForEachFolder);
  GiveAlerts({{"paused", 2, "{}", "paused"}});
  GiveChannels({R"('ops', 'email', 'ops', TRUE, '{"addresses":"ops@example.org"}', NULL)"});
  ASSERT_OK(RunAgain({Move}));
  const size_t rules = Rules().size();

  // Together these two settings make the next start undo the upgrade.
  around.Cfg.ForceMigration = true;
  around.Cfg.UnifiedAlerting.Enabled = false;
  // A roll-back that fails leaves all as it was, and goes on at the next start.
  Exec("ALTER TABLE alert_instance RENAME TO hidden");
  EXPECT_FAILS(Migrate(), HasSubstr("alert_instance"));
  // The move must still be logged, or the next start would take the roll-back for done.
  EXPECT_THAT(LoggedIDs(), testing::Contains(Move));
  EXPECT_EQ(Rules().size(), rules);
  Exec("ALTER TABLE hidden RENAME TO alert_instance");

  ASSERT_OK(Migrate());
  EXPECT_THAT(Rows("SELECT title FROM alert_rule UNION SELECT title FROM dashboard WHERE created_by = -8"), IsEmpty());
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM permission"), before);

  around.Cfg.UnifiedAlerting.Enabled = true;
  // The legacy alerts have outlived the roll-back, so the move finds them again and gives the same
  // number of rules.
  ASSERT_OK(Migrate());
  EXPECT_EQ(Rules().size(), rules);
  // One silence, for the paused alert, and one configuration: what the first upgrade left must be
  // replaced, not added to.
  EXPECT_EQ(SilencesOf(1).size(), 1u);
  EXPECT_EQ(Rows("SELECT id FROM alert_configuration").size(), 1u);
}

TEST_P(UpgradeTest, ConfigurationsWithoutAnOrganisationAreHandedOut) {
  const auto giveOldOnes = [this] {
    // Organisation 0 stands for none. The silences have such an ownerless file too, next to one
    // that organisation 1 already has and another file that has nothing to do with them.
    Insert("alert_configuration", "org_id, alertmanager_configuration, configuration_version, created_at",
           {"0, 'old', 'v1', 1"});
    MUST(os::MakeDirectories(data.Path() + "/alerting/1"));
    MUST(os::WriteFile(data.Path() + "/alerting/silences", "new"));
    MUST(os::WriteFile(data.Path() + "/alerting/1/silences", "old"));
    MUST(os::WriteFile(data.Path() + "/alerting/other", ""));
  };
  around.Cfg.UnifiedAlerting.DefaultConfiguration = "default";
  const std::string configurations = "SELECT org_id, alertmanager_configuration FROM alert_configuration ORDER BY id";

  giveOldOnes();
  ASSERT_OK(RunAgain({Repair}));
  // With two organisations the old configuration goes to the first and each gets the default after
  // it. The ownerless silences could belong to either, so their file is removed and that of
  // organisation 1 stays.
  EXPECT_THAT(Rows(configurations), ElementsAre("1 old", "1 default", "2 default"));
  EXPECT_THAT(MUST(os::ReadNames(data.Path() + "/alerting")), ElementsAre("1", "other"));
  EXPECT_EQ(MUST(os::ReadFile(data.Path() + "/alerting/1/silences")), "old");

  // The second round has a single organisation, to which all that has no owner must belong.
  Exec("DELETE FROM org WHERE id = 2");
  Exec("DELETE FROM alert_configuration");
  giveOldOnes();
  ASSERT_OK(RunAgain({Repair}));
  // It takes over the old configuration without a default being added, and the ownerless silences
  // replace its own.
  EXPECT_THAT(Rows(configurations), ElementsAre("1 old"));
  EXPECT_THAT(MUST(os::ReadNames(data.Path() + "/alerting")), ElementsAre("1", "other"));
  EXPECT_EQ(MUST(os::ReadFile(data.Path() + "/alerting/1/silences")), "new");
}

}  // namespace
}  // namespace lumeris::ualert
