/*
 * Runs the membership methods against each configured database and checks both what they return
 * and which rows they leave. The fixture sets up a second organisation, an ordinary user and a
 * service account beside the administrator and main organisation it inherits. The tests cover
 * refusals and their precedence, races with deletion, the current organisation, the last
 * administrator, cleanup of grants, and the listings with and without access control.
 */
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using accesscontrol::Allow;
using accesscontrol::ManagedUserRoleName;
using accesscontrol::testkit::Grant;
using roletype::RoleAdmin;
using roletype::RoleEditor;
using testing::ElementsAre;

// Every test starts from these members, which are initialised in the order they are declared,
// after the store and context of the base class.
class OrgUsersTest : public AccountsTest {
 protected:
  // Keeps the order of the listing, so that tests can check the sorting. A failing query ends in
  // MUST, hence refusals are tested on the store itself.
  std::vector<std::string> Logins(const models::GetOrgUsersQuery& query) {
    return Pluck(MUST(store.GetOrgUsers(ctx, query)), &models::OrgUserDTO::Login);
  }

  // The third value asks for the deletion of an account left without organisations. The result
  // tells whether that happened, not whether a membership was removed.
  bool RemoveAndDelete(int64_t userID, int64_t orgID) {
    return MUST(store.RemoveOrgUser(ctx, {userID, orgID, true})).UserWasDeleted;
  }

  const user::SignedInUser reader = Holder({{"org.users:read", {"users:*"}}});
  const int64_t otherOrg = NewOrg("Other");
  // The address sorts last although the login would sort first, which shows what the listing sorts
  // by. She starts as a Viewer in the main organisation.
  const int64_t ann = NewUser("ann", {.Email = "zed@example.org", .IsDisabled = true});
  // Must stay out of every listing, and needs an explicit permission to be added to an
  // organisation.
  const int64_t robot = NewUser("robot", {.IsServiceAccount = true});
};
ON_ALL_DATABASES(OrgUsersTest);

TEST_P(OrgUsersTest, WhatNoRowCanHoldIsNotFound) {
  // 2^40 is 1,099,511,627,776, far above the 2,147,483,647 of a 32-bit column. The answer must be
  // the ordinary not-found error, not one from the database.
  constexpr int64_t Huge = int64_t{1} << 40;
  EXPECT_FAILS(store.GetUserById(ctx, {.Id = Huge}), user::ErrUserNotFound);
  EXPECT_FAILS(store.DeleteUser(ctx, {.UserId = Huge}), user::ErrUserNotFound);
  EXPECT_FAILS(store.AddOrgUser(ctx, {.Role = RoleEditor, .OrgId = Huge, .UserId = ann}),
               models::ErrOrganizationNotFound);
  // The length 3 is needed because the NUL would otherwise end the string after "x". The byte 0xFF
  // never occurs in valid UTF-8, and the @ makes the second name look like an address.
  for (const std::string& name : {std::string("x\0y", 3), std::string("x\xFF@y")}) {
    EXPECT_FAILS(store.GetUserByLogin(ctx, {.LoginOrEmail = name}), user::ErrUserNotFound);
    EXPECT_FAILS(store.GetOrgByName(name), models::ErrOrganizationNotFound);
  }
}

TEST_P(OrgUsersTest, AddsKnownUsersToKnownOrganisationsOnce) {
  // One command is changed step by step, so each expectation builds on the fields set before it.
  models::AddOrgUserCommand command{.Role = RoleEditor, .OrgId = otherOrg, .UserId = robot};
  EXPECT_FAILS(store.AddOrgUser(ctx, command), user::ErrUserNotFound);
  command.AllowAddingServiceAccount = true;
  EXPECT_OK(store.AddOrgUser(ctx, command));
  EXPECT_FAILS(store.AddOrgUser(ctx, command), models::ErrUserAlreadyInOrganization);
  // Even as a member, a service account cannot be removed this way.
  EXPECT_FAILS(store.RemoveOrgUser(ctx, {robot, otherOrg}), user::ErrUserNotFound);
  command.OrgId = 99;
  EXPECT_FAILS(store.AddOrgUser(ctx, command), models::ErrOrganizationNotFound);
  // Now both ids are unknown, and the error must name the user, which is looked up first.
  command.UserId = 0;
  EXPECT_FAILS(store.AddOrgUser(ctx, command), user::ErrUserNotFound);
}

// Tries both orders. If the deletion comes first, joining must find no user; if the joining comes
// first, the deletion must take the new membership along.
TEST_P(OrgUsersTest, WhoIsDeletedMeanwhileBecomesNoMember) {
  const auto join = [&](const Context& inside, int64_t userID) {
    return store.AddOrgUser(inside, {.Role = RoleAdmin, .OrgId = otherOrg, .UserId = userID});
  };
  EXPECT_FAILS(
      Race([&](const Context& inside) { return store.DeleteUser(inside, {ann}); }, [&] { return join(ctx, ann); }),
      user::ErrUserNotFound);
  const int64_t bob = NewUser("bob");
  EXPECT_OK(
      Race([&](const Context& inside) { return join(inside, bob); }, [&] { return store.DeleteUser(ctx, {bob}); }));
  // Neither order may leave a membership without an account.
  EXPECT_EQ(CountRows(store, "org_user", "user_id IN (?, ?)", {ann, bob}), 0);
}

// The removal asks for deletion of an orphan while a new membership is being added. It must count
// that membership, or the account would be deleted with it.
TEST_P(OrgUsersTest, WhoIsAddedElsewhereMeanwhileKeepsTheAccount) {
  const auto join = [&](const Context& inside) {
    return store.AddOrgUser(inside, {.Role = RoleEditor, .OrgId = otherOrg, .UserId = ann});
  };
  EXPECT_OK(Race(join, [&] { return store.RemoveOrgUser(ctx, {ann, MainOrgID, true}).Status(); }));
  // Two memberships less the one in the main organisation; the account now works in the other.
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ?", {ann}), 1);
  EXPECT_EQ(StoredUser(ann).OrgID, otherOrg);
}

// Walks the current organisation through its cases: leaving another one changes nothing, leaving
// the current one moves to what remains, leaving the last gives 0, and joining again sets the new
// one.
TEST_P(OrgUsersTest, KeepsTheCurrentOrganisationValid) {
  const int64_t third = NewOrg("Third");
  Join(ann, otherOrg, RoleEditor);
  Join(ann, third, RoleEditor);
  ASSERT_OK(store.RemoveOrgUser(ctx, {ann, third}));
  EXPECT_EQ(StoredUser(ann).OrgID, MainOrgID);
  ASSERT_OK(store.RemoveOrgUser(ctx, {ann, MainOrgID}));
  EXPECT_EQ(StoredUser(ann).OrgID, otherOrg);
  ASSERT_OK(store.RemoveOrgUser(ctx, {ann, otherOrg}));
  EXPECT_EQ(StoredUser(ann).OrgID, 0);
  Join(ann, third, RoleEditor);
  EXPECT_EQ(StoredUser(ann).OrgID, third);
}

TEST_P(OrgUsersTest, KeepsOneAdmin) {
  // The update takes role, organisation, user, but the removal takes user, organisation. The ids
  // have one type, so a swap would compile.
  EXPECT_FAILS(store.UpdateOrgUser(ctx, {RoleEditor, MainOrgID, AdminID}), models::ErrLastOrganizationAdmin);
  EXPECT_FAILS(store.RemoveOrgUser(ctx, {AdminID, MainOrgID}), models::ErrLastOrganizationAdmin);
  // The administrator holds the role in both organisations. Finding 2 shows that the refused
  // update and removal were undone.
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ? AND role = 'Admin'", {AdminID}), 2);
  EXPECT_FAILS(store.UpdateOrgUser(ctx, {RoleAdmin, otherOrg, ann}), models::ErrOrganizationUserNotFound);

  // With a second administrator in place, the first may step down; the other organisation is not
  // touched, so one Editor row results.
  EXPECT_OK(store.UpdateOrgUser(ctx, {RoleAdmin, MainOrgID, ann}));
  EXPECT_OK(store.UpdateOrgUser(ctx, {RoleEditor, MainOrgID, AdminID}));
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ? AND role = 'Editor'", {AdminID}), 1);
}

TEST_P(OrgUsersTest, RemovesWhatCameWithTheMembership) {
  const std::string_view tables[] = {"dashboard_acl", "team_member", "query_history_star"};
  Join(ann, otherOrg, RoleEditor);
  for (const std::string_view table : tables) {
    // Beside the row that must go stand two that share just one id with it: another user in the
    // same organisation, and the same user in another.
    InsertRow(store, table, {{"org_id", otherOrg}, {"user_id", ann}});
    InsertRow(store, table, {{"org_id", otherOrg}, {"user_id", AdminID}});
    InsertRow(store, table, {{"org_id", MainOrgID}, {"user_id", ann}});
  }
  ASSERT_OK(store.RemoveOrgUser(ctx, {ann, otherOrg}));
  for (const std::string_view table : tables) {
    EXPECT_EQ(CountRows(store, table, "org_id = ? AND user_id = ?", {otherOrg, ann}), 0) << table;
    // Catches a delete that matches on one id alone, which would leave fewer than these two rows.
    EXPECT_EQ(CountRows(store, table, "org_id > 0"), 2) << table;
  }
}

// First makes the cleanup fail at three different tables, and expects the membership to survive
// each time. Then lets it succeed and counts what is left.
TEST_P(OrgUsersTest, AMemberLeavesWithoutWhatWasGrantedThereOrNotAtAll) {
  Join(ann, otherOrg, RoleEditor);
  for (const int64_t orgID : {MainOrgID, otherOrg}) {
    for (const int64_t userID : {AdminID, ann}) {
      // Two organisations, two users and two kinds of role make 8 assignments, 4 managed and 4
      // custom.
      Grant(store, {.OrgID = orgID, .UserID = userID}, Allow({"managed"}), ManagedUserRoleName(userID));
      Grant(store, {.OrgID = orgID, .UserID = userID}, Allow({"custom"}));
    }
  }
  for (const char* table : {"permission", "role", "user_role"}) {
    // Hiding the table makes statements on it fail. It gets its name back before the counting, and
    // before the next round uses the name "away".
    ASSERT_OK(store.NewSession(ctx).Exec(text::Format("ALTER TABLE %s RENAME TO away", table)));
    EXPECT_FALSE(store.RemoveOrgUser(ctx, {ann, otherOrg}).Ok()) << table;
    ASSERT_OK(store.NewSession(ctx).Exec(text::Format("ALTER TABLE away RENAME TO %s", table)));
    EXPECT_EQ(CountRows(store, "org_user", "org_id = ? AND user_id = ?", {otherOrg, ann}), 1) << table;
  }

  ASSERT_OK(store.RemoveOrgUser(ctx, {ann, otherOrg}));
  EXPECT_EQ(CountRows(store, "user_role", "org_id = ? AND user_id = ?", {otherOrg, ann}), 0);
  EXPECT_EQ(CountRows(store, "role", "org_id = ? AND name = ?", {otherOrg, ManagedUserRoleName(ann)}), 0);
  // 8 assignments less the two of this user in this organisation.
  EXPECT_EQ(CountRows(store, "user_role"), 6);
  // The managed role goes with its permission, so 4 become 3. A custom role loses the assignment
  // but stays, so its 4 permissions remain.
  EXPECT_EQ(CountRows(store, "permission", "action = 'managed'"), 3);
  EXPECT_EQ(CountRows(store, "permission", "action = 'custom'"), 4);
}

TEST_P(OrgUsersTest, WhoJoinsAgainFindsNoOldGrants) {
  // The grant exists before she joins, standing in for one left by an earlier membership. Joining
  // must clear it, and leave the one in the main organisation.
  Grant(store, {.OrgID = otherOrg, .UserID = ann}, Allow({"managed"}), ManagedUserRoleName(ann));
  Grant(store, {.OrgID = MainOrgID, .UserID = ann}, Allow({"managed"}), ManagedUserRoleName(ann));
  Join(ann, otherOrg, RoleEditor);
  EXPECT_EQ(CountRows(store, "user_role", "org_id = ?", {otherOrg}), 0);
  EXPECT_EQ(CountRows(store, "permission", "action = 'managed'"), 1);
}

TEST_P(OrgUsersTest, DeletesAnAccountOnlyWithItsLastMembership) {
  Join(ann, otherOrg, RoleEditor);
  EXPECT_FALSE(RemoveAndDelete(ann, otherOrg));
  EXPECT_TRUE(RemoveAndDelete(ann, MainOrgID));
  EXPECT_FAILS(store.GetUserById(ctx, {ann}), user::ErrUserNotFound);

  // Has no memberships at all, yet must not count as orphaned by a removal that removed nothing.
  const int64_t neverMember = NewUser("bob", {.SkipOrgSetup = true});
  EXPECT_FALSE(RemoveAndDelete(neverMember, MainOrgID));
  EXPECT_OK(store.GetUserById(ctx, {neverMember}));
}

TEST_P(OrgUsersTest, ListsMembersByAddress) {
  NewUser("bob", {.Name = "Hanna"});
  EXPECT_THAT(Logins({.OrgId = MainOrgID, .User = &reader}), ElementsAre("admin", "bob", "ann"));
  EXPECT_THAT(Logins({.OrgId = otherOrg, .User = &reader}), ElementsAre("admin"));
  // The search ignores case and looks at names too: "Hanna" contains "ann", so bob is found.
  EXPECT_THAT(Logins({.OrgId = MainOrgID, .Query = "ANN", .User = &reader}), ElementsAre("bob", "ann"));
  EXPECT_THAT(Logins({.OrgId = MainOrgID, .Limit = 1, .User = &reader}), ElementsAre("admin"));

  const auto members = MUST(store.GetOrgUsers(ctx, {.UserID = ann, .OrgId = MainOrgID, .User = &reader}));
  ASSERT_EQ(members.size(), 1);
  const models::OrgUserDTO& member = members[0];
  EXPECT_EQ(std::tie(member.OrgId, member.UserId, member.Email, member.Role, member.LastSeenAtAge, member.IsDisabled),
            std::tuple(MainOrgID, ann, "zed@example.org", "Viewer", "10 years", true));
  EXPECT_EQ(member.Created, around.Clock.Now());

  // Three members in pages of two leave one for page 2, while the total still counts all three.
  const auto page = MUST(store.SearchOrgUsers(ctx, {.OrgID = MainOrgID, .Page = 2, .Limit = 2, .User = &reader}));
  EXPECT_EQ(page.TotalCount, 3);
  EXPECT_THAT(Pluck(page.OrgUsers, &models::OrgUserDTO::Login), ElementsAre("ann"));
  EXPECT_EQ(MUST(store.SearchOrgUsers(ctx, {.OrgID = MainOrgID, .Query = "ann", .User = &reader})).TotalCount, 2);
}

TEST_P(OrgUsersTest, ListsOnlyWhomTheCallerMayRead) {
  const user::SignedInUser limited = Holder({{"org.users:read", {text::Format("users:id:%d", ann)}}});
  EXPECT_THAT(Logins({.OrgId = MainOrgID, .User = &limited}), ElementsAre("ann"));
  EXPECT_EQ(MUST(store.SearchOrgUsers(ctx, {.OrgID = MainOrgID, .User = &limited})).TotalCount, 1);
  // Without a user the listing must fail, not come back empty or complete.
  EXPECT_FAILS(store.GetOrgUsers(ctx, {.OrgId = MainOrgID}), "missing permissions");
  EXPECT_FAILS(store.SearchOrgUsers(ctx, {.OrgID = MainOrgID}), "missing permissions");
  EXPECT_EQ(Logins({.OrgId = MainOrgID, .DontEnforceAccessControl = true}).size(), 2);

  // With access control off, the same limited reader sees both members, and a search needs no
  // user.
  around.Cfg.RBACEnabled = false;
  EXPECT_EQ(Logins({.OrgId = MainOrgID, .User = &limited}).size(), 2);
  EXPECT_EQ(MUST(store.SearchOrgUsers(ctx, {.OrgID = MainOrgID})).TotalCount, 2);
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
