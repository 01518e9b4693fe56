/*
 * Answers the requests that list, add, change and remove the members of a team. Each handler reads
 * the ids from the route, and a body where it has one, then calls RequireTeamAdmin before it
 * touches the team. Changes go through the permission service and not through the team service,
 * which is asked only for the list and for whether somebody is a member.
 */
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/api/team/team.h"
#include "pkg/models/auth_module_label.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/team/team.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

constexpr std::string_view MemberLevel = "Member";

// A permission without a name counts as plain membership: the tests send 99 and find the member
// with permission 0. A named one is passed on as it is, even if the permission service then
// refuses it, as it does for 1.
std::string_view LevelOf(models::PermissionType permission) {
  const std::string_view level = models::String(permission);
  return level.empty() ? MemberLevel : level;
}

}  // namespace

// The permission service takes the team's id as text. The error names both ids and wraps the
// cause.
Result<> TeamAPI::SetTeamMemberPermission(const Context& ctx, int64_t userID, int64_t orgID, int64_t teamID,
                                          std::string_view level) const {
  TRY_OR(services.TeamPermissions.SetUserPermission(ctx, orgID, {.ID = userID}, std::to_string(teamID), level),
         errors::Format("failed setting permissions for user %d in team %d: %w", userID, teamID, error));
  return {};
}

Response TeamAPI::GetTeamMembers(ReqContext& c) const {
  const int64_t teamID = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, teamID, "Not allowed to list team members"));
  std::vector<models::TeamMemberDTO> members =
      TRY_OR(services.Teams.GetTeamMembers(c.Ctx(), {.OrgId = c.OrgID, .TeamId = teamID, .SignedInUser = &c.User()}),
             response::For(error, "Failed to get Team Members"));
  // Hidden users are dropped after the query, so the list can be shorter than what the team
  // service returned. Doing it before the loop saves work on members nobody will see.
  std::erase_if(
      members, [&](const models::TeamMemberDTO& member) { return IsHiddenFrom(c.User(), member.Login, services.Cfg); });
  for (models::TeamMemberDTO& member : members) {
    member.AvatarUrl = dtos::GetGravatarUrl(services.Cfg, member.Email);
    if (member.External) {
      member.Labels.emplace_back(models::AuthModuleLabel(member.AuthModule));
    }
  }
  return response::JSON(http::StatusOK, members);
}

Response TeamAPI::AddTeamMember(ReqContext& c) const {
  const auto command = TRY(request::Bound<models::AddTeamMemberCommand>(c));
  const int64_t teamID = TRY(request::IDParam(c, ":teamId"));
  TRY(RequireTeamAdmin(c, teamID, "Not allowed to add team member"));
  // UpdateTeamMember changes levels with the same call as the one below, so without this check
  // adding an existing administrator would turn them into a plain member.
  const bool isMember = TRY_OR(services.Teams.IsTeamMember(c.OrgID, teamID, command.UserId),
                               response::For(error, "Failed to add team member."));
  if (isMember) {
    return response::Error(http::StatusBadRequest, "User is already added to this team");
  }
  // The level is fixed, whatever permission the body asks for: the tests post 4 and find the new
  // member with 0.
  TRY_OR(SetTeamMemberPermission(c.Ctx(), command.UserId, c.OrgID, teamID, MemberLevel),
         response::For(error, "Failed to add Member to Team"));
  return response::Success("Member added to Team");
}

Response TeamAPI::UpdateTeamMember(ReqContext& c) const {
  constexpr std::string_view failed = "Failed to update team member.";
  const auto command = TRY(request::Bound<models::UpdateTeamMemberCommand>(c));
  const int64_t teamID = TRY(request::IDParam(c, ":teamId"));
  const int64_t userID = TRY(request::IDParam(c, ":userId"));
  TRY(RequireTeamAdmin(c, teamID, "Not allowed to update team member"));
  const bool isMember = TRY_OR(services.Teams.IsTeamMember(c.OrgID, teamID, userID), response::For(error, failed));
  // Without this check the call below would add the user, since AddTeamMember uses it for just
  // that.
  if (!isMember) {
    return response::Error(http::StatusNotFound, "Team member not found.");
  }
  TRY_OR(SetTeamMemberPermission(c.Ctx(), userID, c.OrgID, teamID, LevelOf(command.Permission)),
         response::For(error, failed));
  return response::Success("Team member updated");
}

Response TeamAPI::RemoveTeamMember(ReqContext& c) const {
  const int64_t teamID = TRY(request::IDParam(c, ":teamId"));
  const int64_t userID = TRY(request::IDParam(c, ":userId"));
  TRY(RequireTeamAdmin(c, teamID, "Not allowed to remove team member"));
  // No membership check is needed first, because the service itself reports a missing team or
  // member, and both become 404.
  TRY_OR(services.TeamPermissions.SetUserPermission(c.Ctx(), c.OrgID, {.ID = userID}, std::to_string(teamID), ""),
         response::For(error, "Failed to remove Member from Team",
                       {{models::ErrTeamNotFound, 404, "Team not found", response::Cause::Dropped},
                        {models::ErrTeamMemberNotFound, 404, "Team member not found", response::Cause::Dropped}}));
  return response::Success("Team Member removed");
}

}  // namespace lumeris::api
