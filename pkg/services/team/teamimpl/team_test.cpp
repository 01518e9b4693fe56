/*
 * Tests the team service through its interface against a database, from unique names and
 * organisation boundaries to deletion, search, member counts and member lists. The fixture starts
 * a test with two users and three teams and has helpers for calls that must succeed. Access
 * control is on until a test switches it off in the configuration that the service holds by
 * reference. Rows that the service only reads or deletes are inserted directly, and the shared
 * membership steps are also called in a transaction of the test's own.
 */
#include "pkg/services/team/teamimpl/team.h"

#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/team/membership.h"

namespace lumeris::team {
namespace {

using models::PermissionType;
using models::TeamDTO;
using models::TeamMemberDTO;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using Names = std::vector<std::string>;

constexpr int64_t OtherOrgID = 2;

class TeamsTest : public sqlstore::testkit::AccountsTest {
 protected:
  int64_t NewTeam(std::string_view name, int64_t orgID = MainOrgID) {
    return MUST(teams->CreateTeam(ctx, name, "team@example.org", orgID)).Id;
  }

  // Works in the main organisation only; memberships in `foreign` need a direct call with the
  // other organisation's id.
  void Add(int64_t userID, int64_t teamID, PermissionType permission = PermissionType::None, bool isExternal = false) {
    MUST(teams->AddTeamMember(userID, MainOrgID, teamID, isExternal, permission));
  }

  TeamDTO Stored(int64_t teamID) { return MUST(teams->GetTeamById(ctx, {MainOrgID, teamID})); }

  // With both a team and a user given there is at most one row, and `at` throws if the user is no
  // member.
  PermissionType PermissionOf(int64_t userID, int64_t teamID) {
    return MUST(teams->GetTeamMembers(ctx, {MainOrgID, teamID, userID, false, &reader})).at(0).Permission;
  }

  // Must be declared before the teams below, whose initialisers already call the service through
  // `NewTeam`.
  const std::unique_ptr<Service> teams = ProvideService(store, around.Cfg, around.Clock);
  // May read all teams and all users, so tests that use it see unfiltered results.
  const user::SignedInUser reader = Holder({{"teams:read", {"teams:*"}}, {"org.users:read", {"users:*"}}});
  const int64_t bob = NewUser("bob");
  const int64_t ann = NewUser("ann", {.Name = "Ann"});
  const int64_t ops = NewTeam("ops");
  // Contains "ops", so a search for part of a name finds two teams where the exact name finds one.
  const int64_t devops = NewTeam("devops");
  // Has the same name as `ops`; that it can be created at all shows that other organisations do
  // not matter for the name.
  const int64_t foreign = NewTeam("ops", OtherOrgID);
};
ON_ALL_DATABASES(TeamsTest);

TEST_P(TeamsTest, NamesAreUniqueWithinAnOrganisation) {
  EXPECT_FAILS(teams->CreateTeam(ctx, "ops", "", MainOrgID), models::ErrTeamNameTaken);
  EXPECT_FAILS(teams->UpdateTeam(ctx, {devops, "ops", "", MainOrgID}), models::ErrTeamNameTaken);
  // "devops" is taken in the main organisation but free in this one.
  EXPECT_OK(teams->UpdateTeam(ctx, {foreign, "devops", "", OtherOrgID}));
  // The clock stands still, so this rewrites the row as it is.
  EXPECT_OK(teams->UpdateTeam(ctx, {ops, "ops", "team@example.org", MainOrgID}));

  MUST(teams->UpdateTeam(ctx, {ops, "sre", "sre@example.org", MainOrgID}));
  EXPECT_EQ(Stored(ops).Email, "sre@example.org");
  // An empty name is ignored while an empty address is stored, as the next two lines show.
  MUST(teams->UpdateTeam(ctx, {ops, "", "", MainOrgID}));
  EXPECT_EQ(Stored(ops).Name, "sre");
  EXPECT_EQ(Stored(ops).Email, "");
  // The updates of `ops` must not have touched another row of the same organisation.
  EXPECT_EQ(Stored(devops).Email, "team@example.org");
}

TEST_P(TeamsTest, AnotherOrganisationsTeamIsOutOfReach) {
  // Makes ann a real member, so the refusals below come from the wrong organisation and not from a
  // missing membership.
  MUST(teams->AddTeamMember(ann, OtherOrgID, foreign, false, PermissionType::None));
  EXPECT_FAILS(teams->GetTeamById(ctx, {MainOrgID, foreign}), models::ErrTeamNotFound);
  EXPECT_FAILS(teams->UpdateTeam(ctx, {foreign, "taken over", "", MainOrgID}), models::ErrTeamNotFound);
  EXPECT_FAILS(teams->DeleteTeam(ctx, {MainOrgID, foreign}), models::ErrTeamNotFound);
  EXPECT_FAILS(teams->AddTeamMember(bob, MainOrgID, foreign, false, PermissionType::None), models::ErrTeamNotFound);
  EXPECT_FAILS(teams->RemoveTeamMember(ctx, {MainOrgID, ann, foreign}), models::ErrTeamNotFound);
  // An update looks only for the membership, so the error differs from that of the removal above,
  // which checks the team first.
  EXPECT_FAILS(teams->UpdateTeamMember(ctx, {ann, MainOrgID, foreign, PermissionType::Admin}),
               models::ErrTeamMemberNotFound);
  EXPECT_FALSE(MUST(teams->IsTeamMember(MainOrgID, foreign, ann)));

  // Read through its own organisation, the team still has its name and its one member, so none of
  // the refused calls left a trace.
  const TeamDTO untouched = MUST(teams->GetTeamById(ctx, {OtherOrgID, foreign}));
  EXPECT_EQ(untouched.Name, "ops");
  EXPECT_EQ(untouched.MemberCount, 1);
}

TEST_P(TeamsTest, DeletingATeamLeavesNothingOfIt) {
  // Both teams get the same rows, so that `devops` shows what a deletion must leave alone.
  for (const int64_t team : {ops, devops}) {
    Add(ann, team);
    InsertRow(store, "dashboard_acl", {{"org_id", MainOrgID}, {"team_id", team}});
    InsertRow(store, "team_role", {{"org_id", MainOrgID}, {"team_id", team}});
    // The text has to match the scope that `DeleteTeam` builds, since that is how it finds the
    // row.
    InsertRow(store, "permission", {{"scope", text::Format("teams:id:%d", team)}});
  }
  MUST(teams->DeleteTeam(ctx, {MainOrgID, ops}));
  // Pairs a team with the number of rows expected afterwards: 0 for the deleted one, 1 for the
  // other.
  for (const auto& [team, rows] : {std::pair(ops, 0), {devops, 1}}) {
    EXPECT_EQ(CountRows(store, "team", "id = ?", {team}), rows);
    EXPECT_EQ(CountRows(store, "permission", "scope = ?", {text::Format("teams:id:%d", team)}), rows);
    for (const char* table : {"team_member", "dashboard_acl", "team_role"}) {
      EXPECT_EQ(CountRows(store, table, "team_id = ?", {team}), rows) << table;
    }
  }
}

TEST_P(TeamsTest, SearchesFiltersAndPages) {
  const int64_t sales = NewTeam("sales");
  Add(ann, ops, PermissionType::Admin);
  Add(ann, sales);
  Add(bob, ops);
  const user::SignedInUser limited = Holder({{"teams:read", {text::Format("teams:id:%d", ops)}}});
  // A caller without permissions gets an empty result, unlike a missing caller, for whom the
  // search fails further down.
  const user::SignedInUser blind = Holder({});

  // A query, the names in order, and the total, which ignores paging. Page 0 equals page 1, and
  // the largest page number must give an empty page rather than an overflowing offset. The last
  // case combines the filters with hidden users, so arguments out of step with their placeholders
  // would show.
  const std::tuple<models::SearchTeamsQuery, Names, int> cases[] = {
      {{}, {"devops", "ops", "sales"}, 3},
      {{.Limit = 2, .Page = 1}, {"devops", "ops"}, 3},
      {{.Limit = 2, .Page = 2}, {"sales"}, 3},
      {{.Limit = 2, .Page = 0}, {"devops", "ops"}, 3},
      {{.Limit = 2, .Page = INT64_MAX}, {}, 3},
      {{.Query = "OP"}, {"devops", "ops"}, 2},
      {{.Name = "ops"}, {"ops"}, 1},
      {{.UserIdFilter = ann}, {"ops", "sales"}, 2},
      {{.SignedInUser = &limited}, {"ops"}, 1},
      {{.SignedInUser = &blind}, {}, 0},
      {{.Query = "p", .Name = "ops", .UserIdFilter = ann, .SignedInUser = &limited, .HiddenUsers = {"x", "y"}},
       {"ops"},
       1},
  };
  // Copied by value because the loop completes the query with the organisation and, where the case
  // names no caller, with `reader`.
  for (auto [query, names, total] : cases) {
    query.OrgId = MainOrgID;
    query.SignedInUser = query.SignedInUser != nullptr ? query.SignedInUser : &reader;
    const models::SearchTeamQueryResult found = MUST(teams->SearchTeams(ctx, query));
    EXPECT_EQ(Pluck(found.Teams, &TeamDTO::Name), names);
    EXPECT_EQ(found.TotalCount, total);
  }
  // Ann is also in `sales`, but `limited` may read only `ops`.
  EXPECT_THAT(Pluck(MUST(teams->GetTeamsByUser(ctx, {MainOrgID, ann, &limited})), &TeamDTO::Id), ElementsAre(ops));
  // The team exists and its organisation is right; bob is just not in it.
  EXPECT_FAILS(teams->GetTeamById(ctx, {.OrgId = MainOrgID, .Id = sales, .UserIdFilter = bob}),
               models::ErrTeamNotFound);

  const models::SearchTeamsQuery byNobody{.OrgId = MainOrgID, .UserIdFilter = ann};
  // With access control on, a missing caller is an error. The same query succeeds once it is
  // switched off.
  EXPECT_FAILS(teams->SearchTeams(ctx, byNobody), "missing permissions");
  around.Cfg.RBACEnabled = false;
  const std::vector<TeamDTO> own = MUST(teams->SearchTeams(ctx, byNobody)).Teams;
  // The permission is that of the user in the filter. By name, `ops` comes first with ann as
  // Admin, then `sales`.
  EXPECT_THAT(Pluck(own, &TeamDTO::Permission), ElementsAre(PermissionType::Admin, PermissionType::None));
  EXPECT_THAT(Pluck(own, &TeamDTO::MemberCount), ElementsAre(2, 1));
}

TEST_P(TeamsTest, HiddenMembersCountOnlyForThemselvesAndServerAdministrators) {
  around.Cfg.RBACEnabled = false;
  for (const int64_t member : {ann, bob, AdminID}) {
    Add(member, ops);
  }
  const user::SignedInUser ordinary{.Login = "cid"};
  const user::SignedInUser hidden{.Login = "ann"};
  const user::SignedInUser serverAdmin{.Login = "cid", .IsZephrinAdmin = true};
  // Of the three members, ann and bob are hidden. An outsider counts only the administrator, ann
  // also counts herself, and a server administrator or a missing caller counts all three.
  for (const auto& [caller, count] : {std::pair(&ordinary, 1), {&hidden, 2}, {&serverAdmin, 3}, {nullptr, 3}}) {
    // The trailing `bob` restricts the query to his teams; joining his membership must not reduce
    // the count to 1.
    EXPECT_EQ(MUST(teams->GetTeamById(ctx, {MainOrgID, ops, caller, {"ann", "bob"}, bob})).MemberCount, count);
    const models::SearchTeamsQuery query{
        .Name = "ops", .OrgId = MainOrgID, .SignedInUser = caller, .HiddenUsers = {"ann", "bob"}};
    EXPECT_EQ(MUST(teams->SearchTeams(ctx, query)).Teams.at(0).MemberCount, count);
  }
}

TEST_P(TeamsTest, AMemberIsAddedChangedAndRemoved) {
  const user::SignedInUser caller{.UserID = ann, .OrgID = MainOrgID};
  Add(bob, ops, PermissionType::Admin);
  Add(ann, devops);
  Add(ann, ops, PermissionType::Edit);
  // An Admin membership in another organisation, which must not make `IsAdminOfTeams` true for the
  // main one in the loop below.
  MUST(teams->AddTeamMember(ann, OtherOrgID, foreign, false, PermissionType::Admin));
  // Adding keeps Edit as given, whereas an update would store None.
  EXPECT_EQ(PermissionOf(ann, ops), PermissionType::Edit);
  EXPECT_FAILS(teams->AddTeamMember(ann, MainOrgID, ops, false, PermissionType::None), models::ErrUserAlreadyInTeam);

  using enum PermissionType;
  // Pairs of the permission asked for and the one stored. Admin comes twice in a row because an
  // update that changes nothing must succeed as well.
  for (const auto& [asked, stored] :
       {std::pair(Admin, Admin), {Admin, Admin}, {View, None}, {Admin, Admin}, {None, None}}) {
    MUST(teams->UpdateTeamMember(ctx, {ann, MainOrgID, ops, asked}));
    EXPECT_EQ(PermissionOf(ann, ops), stored);
    EXPECT_EQ(MUST(teams->IsAdminOfTeams(ctx, caller)), stored == Admin);
  }
  // Bob is in the same team, so this shows that the updates were limited to ann's row.
  EXPECT_EQ(PermissionOf(bob, ops), Admin);

  MUST(teams->RemoveTeamMember(ctx, {MainOrgID, ann, ops}));
  EXPECT_FAILS(teams->RemoveTeamMember(ctx, {MainOrgID, ann, ops}), models::ErrTeamMemberNotFound);
  EXPECT_FALSE(MUST(teams->IsTeamMember(MainOrgID, ops, ann)));
  // The removal must match both team and user: ann stays in her other team, and bob stays in this
  // one.
  EXPECT_TRUE(MUST(teams->IsTeamMember(MainOrgID, devops, ann)));
  EXPECT_TRUE(MUST(teams->IsTeamMember(MainOrgID, ops, bob)));
}

TEST_P(TeamsTest, TheHooksWorkInTheirCallersTransaction) {
  Add(bob, ops);
  // The first call adds ann, the second finds her and only changes her permission, and then bob is
  // removed.
  const auto change = [&](db::DBSession& session) -> Result<> {
    TRY(AddOrUpdateTeamMemberHook(session, ann, MainOrgID, ops, true, PermissionType::None));
    TRY(AddOrUpdateTeamMemberHook(session, ann, MainOrgID, ops, false, PermissionType::Admin));
    return RemoveTeamMember(session, {MainOrgID, bob, ops});
  };
  // Its last step fails because `foreign` is not in the main organisation, after the earlier steps
  // have already written.
  const auto changeAndFail = [&](db::DBSession& session) -> Result<> {
    TRY(change(session));
    return AddOrUpdateTeamMemberHook(session, ann, MainOrgID, foreign, false, PermissionType::None);
  };
  EXPECT_FAILS(store.WithTransactionalDbSession(ctx, changeAndFail), models::ErrTeamNotFound);
  // Ann's insert was rolled back together with the failing step.
  EXPECT_FALSE(MUST(teams->IsTeamMember(MainOrgID, ops, ann)));

  MUST(store.WithTransactionalDbSession(ctx, change));
  // Without ids the query lists every membership, so a single row for ann proves both that she was
  // added and that bob is gone.
  const std::vector<TeamMemberDTO> members = MUST(teams->GetTeamMembers(ctx, {.SignedInUser = &reader}));
  ASSERT_THAT(Pluck(members, &TeamMemberDTO::UserId), ElementsAre(ann));
  EXPECT_EQ(members[0].Permission, PermissionType::Admin);
  // Still true although the second call passed false, since an update leaves the flag alone.
  EXPECT_TRUE(members[0].External);
}

TEST_P(TeamsTest, ListsMembersWithTheAddressesThatTheCallerMaySee) {
  Add(bob, ops);
  Add(ann, ops, PermissionType::None, true);
  // A service account is a member like the others but must not appear in the lists below.
  Add(NewUser("robot", {.IsServiceAccount = true}), ops);
  Add(ann, devops);
  MUST(teams->AddTeamMember(ann, OtherOrgID, foreign, true, PermissionType::None));
  InsertRow(store, "user_auth",
            {{"user_id", ann}, {"auth_module", "oauth_github"}, {"created", "2023-01-01 00:00:00"}});
  // Inserted last but created earlier, so the expected "oauth_github" shows that the date decides
  // and not the order of insertion.
  InsertRow(store, "user_auth", {{"user_id", ann}, {"auth_module", "ldap"}, {"created", "2022-01-01 00:00:00"}});

  const auto members = MUST(teams->GetTeamMembers(ctx, {MainOrgID, ops, 0, false, &reader}));
  ASSERT_THAT(Pluck(members, &TeamMemberDTO::Login), ElementsAre("ann", "bob"));
  // Bob has no external login; he stays in the list with an empty module.
  EXPECT_THAT(Pluck(members, &TeamMemberDTO::AuthModule), ElementsAre("oauth_github", ""));
  EXPECT_EQ(std::tie(members[0].OrgId, members[0].TeamId, members[0].Name, members[0].Email),
            std::tuple(MainOrgID, ops, "Ann", "ann@example.org"));

  const user::SignedInUser limited = Holder({{"org.users:read", {text::Format("users:id:%d", bob)}}});
  const auto partly = MUST(teams->GetTeamMembers(ctx, {MainOrgID, ops, 0, false, &limited}));
  // Ann keeps her place even though the caller may not read her; only her address and name are
  // empty.
  EXPECT_THAT(Pluck(partly, &TeamMemberDTO::Login), ElementsAre("ann", "bob"));
  EXPECT_THAT(Pluck(partly, &TeamMemberDTO::Email), ElementsAre("", "bob@example.org"));
  EXPECT_EQ(partly[0].Name, "");
  EXPECT_FAILS(teams->GetTeamMembers(ctx, {MainOrgID, ops}), "missing permissions");

  // Passes no caller although access control is on, which this method has to allow.
  const auto teamsOfAnn = [&](bool external) {
    return Pluck(MUST(teams->GetUserTeamMemberships(ctx, MainOrgID, ann, external)), &TeamMemberDTO::TeamId);
  };
  // Both rows have the same login and email, so their order is not fixed. The membership in
  // `foreign` is left out by the organisation.
  EXPECT_THAT(teamsOfAnn(false), testing::UnorderedElementsAre(ops, devops));
  EXPECT_THAT(teamsOfAnn(true), ElementsAre(ops));
}

}  // namespace
}  // namespace lumeris::team
