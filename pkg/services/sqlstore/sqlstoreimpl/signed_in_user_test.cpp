/*
 * Checks what the store tells about the caller of a request: his identity, his role and teams
 * within one organisation, and how long a cached answer lives. Ann is a viewer in the main
 * organisation, which is her current one, and an editor in the other, so an answer shows which
 * organisation was used. Tests add teams and further rows straight to the tables, and change
 * settings between calls.
 */
#include "base/localcache/cache.h"
#include "pkg/models/team.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// A base class and not a member, because AccountsTest takes the cache's address in its
// constructor. Bases are built in the order listed and destroyed in reverse, so the cache also
// outlives the store. Within it, the clock must come before the cache that uses it.
struct WithCache {
  lumeris::testkit::ManualClock cacheClock;
  localcache::CacheService cache{cacheClock, 1h, 0s};
};

class SignedInUserTest : protected WithCache, public AccountsTest {
 protected:
  SignedInUserTest() : AccountsTest(&cache) { Join(ann, otherOrg, roletype::RoleEditor); }

  void NewTeam(int64_t id, int64_t orgID, std::initializer_list<int64_t> members) {
    InsertRow(store, "team", {{"id", id}, {"org_id", orgID}, {"name", text::Format("Team %d", id)}});
    for (const int64_t member : members) {
      InsertRow(store, "team_member", {{"org_id", orgID}, {"team_id", id}, {"user_id", member}});
    }
  }

  const int64_t ann = NewUser("ann", {.Name = "Ann", .IsDisabled = true});
  const int64_t otherOrg = NewOrg("Other");
};
ON_ALL_DATABASES(SignedInUserTest);

TEST_P(SignedInUserTest, SeesTheUserWithinOneOrganisation) {
  // Each team rules out one mistake: the second has only the administrator, the third belongs to
  // the other organisation. At home Ann may show team 1 alone, and away team 3 alone.
  NewTeam(1, MainOrgID, {ann, AdminID});
  NewTeam(2, MainOrgID, {AdminID});
  NewTeam(3, otherOrg, {ann});
  ASSERT_OK(store.SetUserHelpFlag(ctx, {{6}, ann}));

  // Without an organisation in the query, the user's current one counts.
  const user::SignedInUser home = MUST(store.GetSignedInUser(ctx, {.UserId = ann}));
  EXPECT_EQ(std::tie(home.UserID, home.Login, home.Name, home.Email, home.OrgCount, home.HelpFlags1.Bits),
            std::tuple(ann, "ann", "Ann", "ann@example.org", 2, 6u));
  EXPECT_EQ(std::tie(home.IsDisabled, home.IsZephrinAdmin, home.IsServiceAccount), std::tuple(true, false, false));
  EXPECT_EQ(std::tie(home.OrgID, home.OrgName, home.OrgRole), std::tuple(MainOrgID, "Main Org.", roletype::RoleViewer));
  EXPECT_EQ(home.LastSeenAt, StoredUser(ann).LastSeenAt);
  EXPECT_THAT(home.Teams, ElementsAre(1));

  const user::SignedInUser away = MUST(store.GetSignedInUser(ctx, {.Email = "ann@example.org", .OrgId = otherOrg}));
  EXPECT_EQ(std::tie(away.OrgID, away.OrgName, away.OrgRole), std::tuple(otherOrg, "Other", roletype::RoleEditor));
  EXPECT_THAT(away.Teams, ElementsAre(3));

  // Ann exists but is no member here, so the outer join finds no role. That gives the id -1
  // instead of an error.
  const user::SignedInUser stranger = MUST(store.GetSignedInUser(ctx, {.Login = "ann", .OrgId = NewOrg("Foreign")}));
  EXPECT_EQ(std::tie(stranger.OrgID, stranger.OrgName, stranger.OrgRole.String()), std::tuple(-1, "Org missing", ""));
  EXPECT_THAT(stranger.Teams, IsEmpty());

  // The reverse case: a membership whose organisation is gone. The role is found but no name, and
  // the id becomes 0, not -1.
  InsertRow(store, "org_user", {{"org_id", 999}, {"user_id", ann}, {"role", "Viewer"}});
  const user::SignedInUser leftBehind = MUST(store.GetSignedInUser(ctx, {.UserId = ann, .OrgId = 999}));
  EXPECT_EQ(std::tie(leftBehind.OrgID, leftBehind.OrgName), std::tuple(0, ""));
}

TEST_P(SignedInUserTest, FindsOnlyWhoIsNamed) {
  // A query that names nobody ends up as a search for an empty address, and must not match just
  // anyone.
  EXPECT_FAILS(store.GetSignedInUser(ctx, {.OrgId = MainOrgID}), user::ErrUserNotFound);
  // The id outranks the login: an unknown id fails, though the login alone would find Ann.
  EXPECT_FAILS(store.GetSignedInUser(ctx, {.UserId = 99, .Login = "ann"}), user::ErrUserNotFound);
  EXPECT_TRUE(MUST(store.GetSignedInUser(ctx, {.Login = "admin"})).IsZephrinAdmin);
  EXPECT_TRUE(MUST(store.GetSignedInUser(ctx, {NewUser("robot", {.IsServiceAccount = true})})).IsServiceAccount);
  around.Cfg.CaseInsensitiveLogin = true;
  EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {.Login = "ANN"})).UserID, ann);
  EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {.Email = "ANN@example.org"})).UserID, ann);
}

TEST_P(SignedInUserTest, HasNoTeamOfSomebodyWithTheSameLoginInOtherLetters) {
  if (store.GetDialect().DriverName() == migrator::MySQL) {
    return;  // MySQL allows no such user: its unique index ignores letter case too.
  }
  const int64_t other = NewUser("ANN");
  NewTeam(1, MainOrgID, {ann});
  NewTeam(2, MainOrgID, {other});
  around.Cfg.CaseInsensitiveLogin = true;
  // Both users match, so the statement returns the teams of both. Whichever user is picked, only
  // his own team may remain.
  const user::SignedInUser caller = MUST(store.GetSignedInUser(ctx, {.Login = "ann"}));
  EXPECT_THAT(caller.Teams, ElementsAre(caller.UserID == ann ? 1 : 2));
}

TEST_P(SignedInUserTest, PassesOnOnlyThePortalsExternalID) {
  InsertRow(store, "user_auth", {{"user_id", ann}, {"auth_module", "ldap"}, {"auth_id", "cn=ann"}});
  InsertRow(store, "user_auth", {{"user_id", AdminID}, {"auth_module", "oauth_catalog_portal"}, {"auth_id", "42"}});
  const user::SignedInUser caller = MUST(store.GetSignedInUser(ctx, {ann}));
  // The module is still reported for other providers; only the id is emptied.
  EXPECT_EQ(std::tie(caller.ExternalAuthModule, caller.ExternalAuthID), std::tuple("ldap", ""));
  EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {AdminID})).ExternalAuthID, "42");
}

TEST_P(SignedInUserTest, CachesByUserAndOrganisationForFiveSeconds) {
  const auto name = [&](const models::GetSignedInUserQuery& query) {
    return MUST(store.GetSignedInUserWithCacheCtx(ctx, query)).Name;
  };
  // Looked up under organisation 0, which is never stored, then kept under the main organisation's
  // id.
  EXPECT_EQ(name({.UserId = ann}), "Ann");
  ASSERT_OK(store.UpdateUser(ctx, {.Name = "Anne", .UserId = ann}));
  // Queries by login bypass the cache. If they used it, this one and the next would share the key
  // of user 0, and the administrator would get Ann's name.
  EXPECT_EQ(name({.Login = "ann", .OrgId = MainOrgID}), "Anne");
  EXPECT_EQ(name({.Login = "admin", .OrgId = MainOrgID}), "");
  // Another organisation has its own key, so the old entry is not found.
  EXPECT_EQ(name({.UserId = ann, .OrgId = otherOrg}), "Anne");
  cacheClock.Advance(4s);
  // The entry from the first call is 4 seconds old here and still holds the old name; at 6 seconds
  // it has expired.
  EXPECT_EQ(name({.UserId = ann, .OrgId = MainOrgID}), "Ann");
  cacheClock.Advance(2s);
  EXPECT_EQ(name({.UserId = ann, .OrgId = MainOrgID}), "Anne");

  ASSERT_OK(store.UpdateUser(ctx, {.Name = "Annie", .UserId = ann}));
  // The entry renewed just before still says "Anne", but a query for the current organisation
  // doesn't look under its id.
  EXPECT_EQ(name({.UserId = ann}), "Annie");
}

TEST_P(SignedInUserTest, ListsTheTeamsThatTheCallerMayRead) {
  NewTeam(1, MainOrgID, {ann, AdminID});
  NewTeam(2, MainOrgID, {ann});
  const user::SignedInUser reader = Holder({{"teams:read", {"teams:id:1"}}});
  const auto teams = MUST(store.GetTeamsByUser(ctx, {MainOrgID, ann, &reader}));
  ASSERT_EQ(teams.size(), 1);
  // The member count covers the whole team, not just the user asked about.
  EXPECT_EQ(std::tie(teams[0].Id, teams[0].OrgId, teams[0].Name, teams[0].MemberCount),
            std::tuple(1, MainOrgID, "Team 1", 2));

  // With access control on, a missing caller is an error and not an empty list. With it off, no
  // filter is added and nobody need be given.
  EXPECT_FAILS(store.GetTeamsByUser(ctx, {MainOrgID, ann}), "missing permissions");
  around.Cfg.RBACEnabled = false;
  EXPECT_THAT(Pluck(MUST(store.GetTeamsByUser(ctx, {MainOrgID, ann})), &models::TeamDTO::Id),
              UnorderedElementsAre(1, 2));
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
