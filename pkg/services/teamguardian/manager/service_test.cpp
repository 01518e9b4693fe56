#include "pkg/services/teamguardian/manager/service.h"

#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/team/teamimpl/team.h"

namespace lumeris::teamguardian::manager {
namespace {

using models::PermissionType;

class TeamGuardianTest : public sqlstore::testkit::AccountsTest {
 protected:
  TeamGuardianTest() {
    around.Cfg.RBACEnabled = false;
    MUST(teams->AddTeamMember(lead, MainOrgID, ops, false, PermissionType::Admin));
    MUST(teams->AddTeamMember(member, MainOrgID, ops, false, PermissionType::None));
    MUST(teams->AddTeamMember(lead, 2, foreign, false, PermissionType::Admin));
  }

  const std::unique_ptr<team::Service> teams = team::ProvideService(store, around.Cfg, around.Clock);
  const std::unique_ptr<TeamGuardian> guardian = ProvideService(*teams);
  const int64_t lead = NewUser("lead");
  const int64_t member = NewUser("member");
  const int64_t ops = MUST(teams->CreateTeam(ctx, "ops", "", MainOrgID)).Id;
  const int64_t sales = MUST(teams->CreateTeam(ctx, "sales", "", MainOrgID)).Id;
  const int64_t foreign = MUST(teams->CreateTeam(ctx, "foreign", "", 2)).Id;
};
ON_ALL_DATABASES(TeamGuardianTest);

TEST_P(TeamGuardianTest, AdmitsTheAdministratorsOfOrganisationAndTeam) {
  const std::string allowed = "(no error)";
  const std::string refused = "user not allowed to update team";
  const std::string elsewhere = "user not allowed to update team in another org";
  const std::tuple<int64_t, const char*, int64_t, int64_t, std::string> cases[] = {
      {AdminID, "Admin", MainOrgID, ops, allowed}, {AdminID, "Admin", 2, foreign, elsewhere},
      {lead, "Viewer", MainOrgID, ops, allowed},   {lead, "Editor", MainOrgID, sales, refused},
      {lead, "Editor", MainOrgID, 0, refused},     {lead, "Editor", MainOrgID, foreign, refused},
      {lead, "Editor", 2, foreign, elsewhere},     {member, "Editor", MainOrgID, ops, refused},
      {0, "Editor", MainOrgID, ops, refused},
  };
  for (const auto& [userID, role, orgID, teamID, expected] : cases) {
    const user::SignedInUser caller{.UserID = userID, .OrgID = MainOrgID, .OrgRole = roletype::RoleType(role)};
    EXPECT_EQ(testkit::ErrorText(guardian->CanAdmin(ctx, orgID, teamID, caller)), expected) << userID << " " << teamID;
  }

  around.Cfg.RBACEnabled = true;
  EXPECT_FAILS(guardian->CanAdmin(ctx, MainOrgID, ops, {.UserID = lead, .OrgID = MainOrgID}), "missing permissions");
}

}  // namespace
}  // namespace lumeris::teamguardian::manager
