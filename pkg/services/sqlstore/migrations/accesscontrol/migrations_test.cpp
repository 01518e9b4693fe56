/*
 * Checks the access control migrations by their effect on stored rows. The fixture tests fill
 * tables through GiveRole, GiveDashboards and InsertDated, call RunAgain with the ids of the
 * migrations under test, and read the outcome back through Held, Assignments or plain queries.
 * Held turns permission rows into sorted text, so expectations are exact lists and a surplus
 * permission fails a test just as a lacking one does. Roles put in by GiveRole have no assignment
 * rows, which lets the tests tell them from roles that a migration created and assigned.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "brelko/engine.h"
#include "pkg/services/sqlstore/brelko_logger.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/testkit/fixture.h"

namespace lumeris::migrations::accesscontrol {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testkit::Lines;

// The uid is built from the name by putting the organisation after "managed" and dropping the
// ending, so organisation 3 and "managed:teams:12:permissions" give "managed_3_teams_12". A name
// without the ":permissions" ending is an error. Parsing a basic role accepts both the managed
// name and a bare role in capitals, and gives the same spelling for both.
TEST(ManagedRoles, NamesGiveUIDsAndBasicRoles) {
  EXPECT_EQ(MUST(GenerateManagedRoleUID(3, "managed:teams:12:permissions")), "managed_3_teams_12");
  EXPECT_FAILS(GenerateManagedRoleUID(1, "managed:builtins:editor"), "unexpected role name: managed:builtins:editor");
  EXPECT_EQ(ParseRoleFromName("managed:builtins:viewer:permissions"), "Viewer");
  EXPECT_EQ(ParseRoleFromName("ADMIN"), "Admin");
}

class PermissionMigrationsTest : public testkit::MigrationTest {
 protected:
  /// A managed role of organisation 1 for a holder such as "users:7"; each grant is an action, a space and a scope.
  void GiveRole(std::string_view holder, const Lines& grants) {
    // The holder itself serves as uid, such as "users:7", while the migrations generate
    // "managed_1_users_7". The lookup of the new id below relies on this uid, so a holder can be
    // given a role once per test.
    const std::string name = text::Format("managed:%s:permissions", holder);
    InsertDated("role", "org_id, version, uid, name", {text::Format("1, 5, '%s', '%s'", holder, name)});
    const std::string roleID = Rows(text::Format("SELECT id FROM role WHERE uid = '%s'", holder)).at(0);
    Lines rows;
    for (const std::string& grant : grants) {
      // The blank separates action from scope and has to be there even for an empty scope:
      // "roles:list " gives "roles:list" and "", whereas without the blank at(1) would throw.
      const std::vector<std::string> parts = text::Split(grant, " ");
      rows.push_back(text::Format("%s, '%s', '%s'", roleID, parts.at(0), parts.at(1)));
    }
    InsertDated("permission", "role_id, action, scope", rows);
  }

  /// What a holder's managed role allows: a line for each scope, with its actions in alphabetical order.
  Lines Held(std::string_view holder, int orgID = 1) {
    // The scope is selected before the action, so that sorting the rows as text brings the actions
    // of one scope together in alphabetical order. The loop below depends on that order, as it
    // compares a row with the last line alone.
    Lines grants =
        Rows(text::Format("SELECT scope, action FROM permission JOIN role ON role.id = role_id "
                          "WHERE org_id = %d AND name = 'managed:%s:permissions'",
                          orgID, holder));
    std::ranges::sort(grants);
    Lines lines;
    for (const std::string& grant : grants) {
      const size_t blank = grant.find(' ');
      // The blank is part of the comparison, so whole scopes are compared. With "a read", "a
      // write" and "b read", the first opens a line for "a", the second starts with "a " and joins
      // it, and the third opens a new line, giving "a read write" and "b read".
      if (lines.empty() || !lines.back().starts_with(grant.substr(0, blank + 1))) {
        lines.push_back(grant.substr(0, blank));
      }
      // The blank before the action is kept as separator. An empty scope therefore yields a line
      // that begins with a blank, such as " roles:read".
      lines.back() += grant.substr(blank);
    }
    return lines;
  }

  /// Each is "id, org_id, 'uid', is_folder, folder_id, has_acl".
  void GiveDashboards(Lines dashboards) {
    // Callers list just the columns that matter to the migrations; the rest is filled in here,
    // with the position in the list making the titles distinct.
    for (size_t i = 0; i < dashboards.size(); ++i) {
      dashboards[i] += text::Format(", 'title %d', 1, 'slug', '{}'", i);
    }
    InsertDated("dashboard", "id, org_id, uid, is_folder, folder_id, has_acl, title, version, slug, data", dashboards);
  }

  // Gives lines of organisation, holder and role uid, such as "1 8 managed_1_teams_8". The
  // organisation and the holder need the prefix because the role table has an org_id too and, for
  // builtin_role, the holder column shares its name with the joined table.
  Lines Assignments(std::string_view table, std::string_view holderColumn) {
    return Rows(
        text::Format("SELECT a.org_id, a.%s, uid FROM %s a JOIN role ON role.id = role_id", holderColumn, table));
  }
};
ON_ALL_DATABASES(PermissionMigrationsTest);

// User 1 is an administrator, 2 an editor and 3 a viewer of organisation 1, but 3 administers
// organisation 2. Users 4 and 5 have no role in an organisation. Level 4 administers a team, NULL
// stands for a plain member, and level 2 is one that gives no actions.
TEST_P(PermissionMigrationsTest, TeamMembershipsBecomeRolesOfUsers) {
  InsertDated("org_user", "org_id, user_id, role",
              {"1, 1, 'Admin'", "1, 2, 'Editor'", "1, 3, 'Viewer'", "2, 3, 'Admin'"});
  InsertDated(
      "team_member", "org_id, team_id, user_id, permission",
      {"1, 10, 1, 4", "1, 11, 1, NULL", "1, 10, 2, 4", "1, 10, 3, 4", "2, 20, 3, 4", "1, 10, 4, 4", "1, 10, 5, 2"});
  // Both kinds of team permission on team 9 must go, since user 3 is no member of it, while the
  // folder permission must survive the rewriting of this role.
  GiveRole("users:3", {"teams:write teams:id:9", "teams.permissions:read teams:id:9", "folders:read folders:uid:a"});
  const std::string admin = " teams.permissions:read teams.permissions:write teams:delete teams:read teams:write";

  around.Cfg.EditorsCanAdmin = true;
  ASSERT_OK(RunAgain({"teams permissions migration"}));
  EXPECT_THAT(Held("users:1"), ElementsAre("teams:id:10" + admin, "teams:id:11 teams:read"));
  EXPECT_THAT(Held("users:2"), ElementsAre("teams:id:10" + admin));
  // The viewer's level 4 on team 10 is lowered to plain membership, yet the same user keeps level
  // 4 on team 20, because the role is looked up per organisation.
  EXPECT_THAT(Held("users:3"), ElementsAre("folders:uid:a folders:read", "teams:id:10 teams:read"));
  EXPECT_THAT(Held("users:3", 2), ElementsAre("teams:id:20" + admin));
  // Without a role in the organisation nothing lowers the membership, so user 4 keeps the full
  // set.
  EXPECT_THAT(Held("users:4"), ElementsAre("teams:id:10" + admin));
  EXPECT_THAT(Held("users:5"), IsEmpty());

  // The second run meets the roles and permissions of the first one. It has to replace the team
  // permissions instead of adding to them, and it now lowers the editor as well.
  around.Cfg.EditorsCanAdmin = false;
  ASSERT_OK(RunAgain({"teams permissions migration"}));
  EXPECT_THAT(Held("users:2"), ElementsAre("teams:id:10 teams:read"));
  // User 3 was lowered by the first run and user 2 by the second. The NULL of user 1 on team 11 is
  // not equal to 0 and stays out of the result.
  EXPECT_THAT(Rows("SELECT team_id, user_id FROM team_member WHERE permission = 0"),
              UnorderedElementsAre("10 2", "10 3"));
  // User 3 of organisation 1 is absent because that role existed beforehand, and assignments are
  // written just for created roles. User 5 is present although the role holds no permissions.
  EXPECT_THAT(Assignments("user_role", "user_id"),
              UnorderedElementsAre("1 1 managed_1_users_1", "1 2 managed_1_users_2", "2 3 managed_2_users_3",
                                   "1 4 managed_1_users_4", "1 5 managed_1_users_5"));
  // The expected version differs by database: 0 on MySQL, 1 elsewhere.
  EXPECT_THAT(Rows("SELECT version FROM role WHERE uid = 'managed_1_users_1'"),
              ElementsAre(database->IsMySQL() ? "0" : "1"));
}

// Gives 1001 users an entry on one folder, so that roles, assignments and permissions each run
// past a thousand rows. The final query joins assignments to permissions and counts distinct users
// per action; a batch lost at any of these stages would show as a count below 1001.
TEST_P(PermissionMigrationsTest, MoreRowsThanOneStatementTakes) {
  GiveDashboards({"1, 1, 'f', TRUE, 0, TRUE"});
  Lines entries;
  for (int user = 1; user <= 1001; ++user) {
    entries.push_back(text::Format("1, 1, %d, 1", user));
  }
  InsertDated("dashboard_acl", "org_id, dashboard_id, user_id, permission", entries);

  ASSERT_OK(RunAgain({"dashboard permissions", "managed folder permissions alert actions migration"}));
  EXPECT_THAT(Rows("SELECT action, count(DISTINCT user_id) FROM user_role u JOIN permission p ON p.role_id = u.role_id "
                   "GROUP BY action"),
              UnorderedElementsAre("dashboards:read 1001", "folders:read 1001", "alert.rules:read 1001"));
}

// Even ids are folders and odd ones dashboards, so "folders:id:2" has to become "folders:uid:u2"
// and "dashboards:id:3" has to become "dashboards:uid:u3".
TEST_P(PermissionMigrationsTest, FewStatementsGiveThousandsOfDashboardsTheirUIDs) {
  constexpr int Count = 1100;
  Lines dashboards;
  Lines grants;
  Lines migrated;
  for (int id = 1; id <= Count; ++id) {
    const std::string_view kind = id % 2 == 0 ? "folders" : "dashboards";
    dashboards.push_back(text::Format("%d, 1, 'u%d', %t, 0, FALSE", id, id, id % 2 == 0));
    grants.push_back(text::Format("read %s:id:%d", kind, id));
    migrated.push_back(text::Format("%s:uid:u%d read", kind, id));
  }
  // Held sorts as text, which puts "u10" before "u2", so the expected lines need the same order
  // instead of the numeric one of the loop.
  std::ranges::sort(migrated);
  GiveDashboards(dashboards);
  GiveRole("users:1", grants);
  // None of these has a matching dashboard: 2 is a folder and not a dashboard, 1101 lies past the
  // last id, and the third scope is about a team. They must stay as they are.
  GiveRole("users:2", {"read dashboards:id:2", "read folders:id:1101", "read teams:id:1"});

  // The statements have to reach the log before the migration runs, since the count below is taken
  // from logged lines.
  store->Engine().SetLogger(std::make_shared<sqlstore::BrelkoLogger>(log::New("sql"), brelko::LogLevel::Info));
  store->Engine().ShowSQL();
  ASSERT_OK(RunAgain({"dashboard permissions uid scopes"}));
  // One statement per permission would give 1100 lines here, so staying below ten shows that many
  // rows share an update.
  EXPECT_LT(log.CountLinesWith("UPDATE permission"), 10);
  EXPECT_EQ(Held("users:1"), migrated);
  EXPECT_THAT(Held("users:2"), ElementsAre("dashboards:id:2 read", "folders:id:1101 read", "teams:id:1 read"));
}

// Dashboard 1 and folder 2 have no list of their own and get the defaults for viewers and editors.
// Dashboard 3 lies in folder 2 and gets nothing itself. Folder 4 and dashboard 6 have has_acl set,
// so no defaults apply; 6 has no entries and ends without permissions.
TEST_P(PermissionMigrationsTest, DashboardEntriesBecomePermissionsOnUIDs) {
  GiveDashboards({"1, 1, 'open', FALSE, 0, FALSE", "2, 1, 'shared', TRUE, 0, FALSE", "3, 1, 'inside', FALSE, 2, FALSE",
                  "4, 1, 'private', TRUE, 0, TRUE", "5, 2, 'own', FALSE, 0, TRUE", "6, 1, 'closed', FALSE, 0, TRUE"});
  // Besides the valid entry for user 7, the list holds a level that gives no actions (3, for team
  // 8), an entry without a holder, and one for dashboard 99, which does not exist.
  InsertDated(
      "dashboard_acl", "org_id, dashboard_id, user_id, team_id, role, permission",
      {"1, 4, 7, NULL, NULL, 4", "1, 4, NULL, 8, NULL, 3", "1, 4, NULL, NULL, NULL, 4", "1, 99, 9, NULL, NULL, 4",
       // Two entries for one role, and in another organisation than their dashboard.
       "1, 5, NULL, NULL, 'Viewer', 1", "1, 5, NULL, NULL, 'Viewer', 4"});
  // User 7 is named by an entry, so the old dashboard permission on id 77 is replaced while the
  // team permission stays. No entry names user 6, whose wildcards must survive with "id" changed
  // to "uid", apart from the folder create action, which is dropped.
  GiveRole("users:7", {"dashboards:read dashboards:id:77", "teams:read teams:id:1"});
  GiveRole("users:6", {"dashboards:read dashboards:id:*", "folders:create folders:id:*", "folders:read folders:id:*"});

  ASSERT_OK(
      RunAgain({"dashboard permissions", "dashboard permissions uid scopes", "drop managed folder create actions"}));
  EXPECT_THAT(Held("builtins:viewer"),
              ElementsAre("dashboards:uid:open dashboards:read", "folders:uid:shared dashboards:read folders:read"));
  EXPECT_THAT(Held("builtins:editor"),
              ElementsAre("dashboards:uid:open dashboards:delete dashboards:read dashboards:write",
                          "folders:uid:shared dashboards:create dashboards:delete dashboards:read dashboards:write "
                          "folders:delete folders:read folders:write"));
  EXPECT_THAT(
      Held("users:7"),
      ElementsAre("folders:uid:private dashboards.permissions:read dashboards.permissions:write "
                  "dashboards:create dashboards:delete dashboards:read dashboards:write "
                  "folders.permissions:read folders.permissions:write folders:delete folders:read folders:write",
                  "teams:id:1 teams:read"));
  // The role lands in organisation 2, that of the dashboard, although the entries say 1. The two
  // entries with levels 1 and 4 end as one set of actions without repeats, as the unique index on
  // role, action and scope demands.
  EXPECT_THAT(Held("builtins:viewer", 2),
              ElementsAre("dashboards:uid:own dashboards.permissions:read dashboards.permissions:write "
                          "dashboards:delete dashboards:read dashboards:write"));
  EXPECT_THAT(Held("users:6"), ElementsAre("dashboards:uid:* dashboards:read", "folders:uid:* folders:read"));
  EXPECT_THAT(Held("teams:8"), IsEmpty());

  // The role of user 7 existed already and gets no assignment, and the entry for the absent
  // dashboard 99 creates no role for user 9.
  EXPECT_THAT(Assignments("user_role", "user_id"), IsEmpty());
  // Team 8 gets a role and its assignment even though its level brings no permissions.
  EXPECT_THAT(Assignments("team_role", "team_id"), ElementsAre("1 8 managed_1_teams_8"));
  EXPECT_THAT(Assignments("builtin_role", "role"),
              UnorderedElementsAre("1 Viewer managed_1_builtins_viewer", "1 Editor managed_1_builtins_editor",
                                   "2 Viewer managed_2_builtins_viewer"));
}

// Permissions pass from viewer to editor to administrator. The editor already has "read a", so of
// the viewer's two just "read b" is new. The administrator's role does not exist at first and is
// created with the union of both, and "read c" of user 1 reaches no basic role.
TEST_P(PermissionMigrationsTest, HigherBasicRolesGetWhatLowerOnesHold) {
  GiveRole("builtins:viewer", {"read a", "read b"});
  GiveRole("builtins:editor", {"read a", "write a"});
  GiveRole("users:1", {"read c"});

  ASSERT_OK(RunAgain({"managed permissions migration"}));
  EXPECT_THAT(Held("builtins:viewer"), ElementsAre("a read", "b read"));
  EXPECT_THAT(Held("builtins:editor"), ElementsAre("a read write", "b read"));
  EXPECT_THAT(Held("builtins:admin"), ElementsAre("a read write", "b read"));
  // Viewer and editor had their roles beforehand without assignments, and the migration leaves
  // that so.
  EXPECT_THAT(Assignments("builtin_role", "role"), ElementsAre("1 Admin managed_1_builtins_admin"));
}

// Reading alert rules is given where a role may read both the folder and its dashboards, which
// holds for "view" but not for "half". Folder "e" has the full set of actions and gets the three
// alert actions that it lacks besides the write action it starts with.
TEST_P(PermissionMigrationsTest, FoldersGetTheAlertActionsThatTheyLack) {
  GiveRole("users:1",
           {"dashboards:read folders:uid:view", "folders:read folders:uid:view", "folders:read folders:uid:half"});
  GiveRole("users:2",
           {"dashboards:read folders:uid:e", "dashboards:write folders:uid:e", "dashboards:delete folders:uid:e",
            "dashboards:create folders:uid:e", "folders:read folders:uid:e", "folders:write folders:uid:e",
            "folders:delete folders:uid:e", "alert.rules:write folders:uid:e"});

  for (const char* id : {"managed folder permissions alert actions migration",
                         "managed folder permissions alert actions repeated migration",
                         "managed folder permissions alert actions repeated fixed migration"}) {
    // Removing the read action gives each of the three migrations something to add again, while
    // the other alert actions stay from the first round and must not be inserted twice.
    Exec("DELETE FROM permission WHERE action = 'alert.rules:read'");
    ASSERT_OK(RunAgain({id}));
    EXPECT_THAT(Rows("SELECT scope, action FROM permission WHERE action LIKE 'alert%'"),
                UnorderedElementsAre("folders:uid:view alert.rules:read", "folders:uid:e alert.rules:read",
                                     "folders:uid:e alert.rules:create", "folders:uid:e alert.rules:delete",
                                     "folders:uid:e alert.rules:write"))
        << id;
  }
}

// Folder "a" and dashboard "b" have has_acl set but no entries, so viewers and editors lose them.
// Dashboard "c" has an entry and is kept. The uid "d" occurs in two organisations and is emptied
// in the second alone, so the permission in organisation 1 must stay.
TEST_P(PermissionMigrationsTest, AnEmptiedListLeavesOnlyAdministrators) {
  GiveDashboards({"1, 1, 'a', TRUE, 0, TRUE", "2, 1, 'b', FALSE, 0, TRUE", "3, 1, 'c', FALSE, 0, TRUE",
                  "4, 1, 'd', FALSE, 0, FALSE", "5, 2, 'd', FALSE, 0, TRUE"});
  InsertDated("dashboard_acl", "org_id, dashboard_id, role, permission", {"1, 3, 'Viewer', 1"});
  GiveRole("builtins:viewer", {"read folders:uid:a", "read dashboards:uid:c", "read dashboards:uid:d"});
  GiveRole("builtins:editor", {"read folders:uid:a", "read dashboards:uid:b"});
  GiveRole("builtins:admin", {"read folders:uid:a"});

  ASSERT_OK(RunAgain({"admin only folder/dashboard permission"}));
  EXPECT_THAT(Held("builtins:viewer"), ElementsAre("dashboards:uid:c read", "dashboards:uid:d read"));
  EXPECT_THAT(Held("builtins:editor"), IsEmpty());
  EXPECT_THAT(Held("builtins:admin"), ElementsAre("folders:uid:a read"));
  EXPECT_EQ(log.Find("removing viewer and editor permissions on folder").at(0).at("uid"), "a");
}

// For scope "b" both the old and the new name are present, so a plain rename would break the
// unique index on role, action and scope; one row has to remain.
TEST_P(PermissionMigrationsTest, ActionsGetTheirNewNamesOnce) {
  GiveRole("users:1", {"roles:list ", "users.quotas:list a", "users.quotas:list b", "users.quotas:read b"});
  const Lines before = Rows("SELECT id, created, updated FROM permission WHERE action = 'roles:list'");

  ASSERT_OK(RunAgain({"RBAC action name migrator"}));
  EXPECT_THAT(Held("users:1"), ElementsAre(" roles:read", "a users.quotas:read", "b users.quotas:read"));
  // Id and both dates are unchanged, so this row must be renamed in place and not deleted and
  // inserted anew.
  EXPECT_EQ(Rows("SELECT id, created, updated FROM permission WHERE action = 'roles:read'"), before);
}

// User 1 has create and delete on several scopes and ends with one write action without a scope;
// the read action is untouched. User 2 already has write on "a", so no second one is added and the
// update on "b" simply goes.
TEST_P(PermissionMigrationsTest, NotificationActionsAreFoldedIntoOne) {
  GiveRole("users:1", {"alert.notifications:create a", "alert.notifications:create b", "alert.notifications:delete a",
                       "alert.notifications:read a"});
  GiveRole("users:2", {"alert.notifications:write a", "alert.notifications:update b"});

  ASSERT_OK(RunAgain({"alerting notification permissions"}));
  EXPECT_THAT(Held("users:1"), ElementsAre(" alert.notifications:write", "a alert.notifications:read"));
  EXPECT_THAT(Held("users:2"), ElementsAre("a alert.notifications:write"));
}

}  // namespace
}  // namespace lumeris::migrations::accesscontrol
