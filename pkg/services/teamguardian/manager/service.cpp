#include "pkg/services/teamguardian/manager/service.h"

#include "pkg/models/errors.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::teamguardian::manager {
namespace {

class Service final : public TeamGuardian {
 public:
  explicit Service(team::Service& teams) : teams(teams) {}

  Result<> CanAdmin(const Context& ctx, int64_t orgID, int64_t teamID, const user::SignedInUser& user) override {
    // This comes first, since a role holds only in the user's own organisation.
    if (user.OrgID != orgID) {
      return models::ErrTeamInOtherOrganization;
    }
    if (user.OrgRole == roletype::RoleAdmin) {
      return {};
    }
    const models::GetTeamMembersQuery own{
        .OrgId = orgID, .TeamId = teamID, .UserId = user.UserID, .SignedInUser = &user};
    for (const models::TeamMemberDTO& member : TRY(teams.GetTeamMembers(ctx, own))) {
      // To the query an id of 0 means any, and an API key has that as its user id.
      if (member.UserId == user.UserID && member.TeamId == teamID &&
          member.Permission == models::PermissionType::Admin) {
        return {};
      }
    }
    return models::ErrTeamUpdateNotAllowed;
  }

 private:
  team::Service& teams;
};

}  // namespace

std::unique_ptr<TeamGuardian> ProvideService(team::Service& teams) {
  return std::make_unique<Service>(teams);
}

}  // namespace lumeris::teamguardian::manager
