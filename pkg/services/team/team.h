#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/team.h"
#include "pkg/models/team_member.h"

namespace lumeris::team {

/// The teams of the organisations, and their members. Safe to use from any thread.
///
/// A team that is not in the organisation is `models::ErrTeamNotFound`. The operations without a context run in a
/// transaction of their own. While access control is on, a list of teams holds only those that its query's
/// `SignedInUser` may read.
class Service {
 public:
  virtual ~Service() = default;

  /// `models::ErrTeamNameTaken` when another team of the organisation has the name; the same in `UpdateTeam`.
  virtual Result<models::Team> CreateTeam(const Context& ctx, std::string_view name, std::string_view email,
                                          int64_t orgID) = 0;

  virtual Result<> UpdateTeam(const Context& ctx, const models::UpdateTeamCommand& command) = 0;

  /// With its memberships, what it is allowed, and what others are allowed on it.
  virtual Result<> DeleteTeam(const Context& ctx, const models::DeleteTeamCommand& command) = 0;

  /// By name. Fills `TotalCount` and `Teams`.
  virtual Result<models::SearchTeamQueryResult> SearchTeams(const Context& ctx,
                                                            const models::SearchTeamsQuery& query) = 0;

  /// Access control has no say here.
  virtual Result<models::TeamDTO> GetTeamById(const Context& ctx, const models::GetTeamByIdQuery& query) = 0;

  virtual Result<std::vector<models::TeamDTO>> GetTeamsByUser(const Context& ctx,
                                                              const models::GetTeamsByUserQuery& query) = 0;

  // Members. These write the membership alone; access control, which also grants what a member may do, goes through
  // membership.h. Changing or removing somebody who is no member is `models::ErrTeamMemberNotFound`.

  /// `models::ErrUserAlreadyInTeam` for a member.
  virtual Result<> AddTeamMember(int64_t userID, int64_t orgID, int64_t teamID, bool isExternal,
                                 models::PermissionType permission) = 0;

  virtual Result<> UpdateTeamMember(const Context& ctx, const models::UpdateTeamMemberCommand& command) = 0;
  virtual Result<> RemoveTeamMember(const Context& ctx, const models::RemoveTeamMemberCommand& command) = 0;
  virtual Result<bool> IsTeamMember(int64_t orgID, int64_t teamID, int64_t userID) = 0;

  /// By login, without service accounts. While access control is on, members whom the query's `SignedInUser` may not
  /// read have no address and no name.
  virtual Result<std::vector<models::TeamMemberDTO>> GetTeamMembers(const Context& ctx,
                                                                    const models::GetTeamMembersQuery& query) = 0;

  /// The user's memberships in the organisation, or only the external ones. Access control has no say here.
  virtual Result<std::vector<models::TeamMemberDTO>> GetUserTeamMemberships(const Context& ctx, int64_t orgID,
                                                                            int64_t userID, bool external) = 0;

  /// Whether the user administers at least one team of the current organisation.
  virtual Result<bool> IsAdminOfTeams(const Context& ctx, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::team
