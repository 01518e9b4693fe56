#pragma once

// The steps on memberships that the team service shares with access control, which changes a membership in the same
// transaction as the member's permissions. Each works in its caller's session.

#include "base/errors/result.h"
#include "pkg/models/team_member.h"

namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::team {

/// `models::ErrTeamNotFound` unless the organisation has the team.
Result<> CheckTeamExists(sqlstore::DBSession& session, int64_t orgID, int64_t teamID);

Result<bool> IsMember(sqlstore::DBSession& session, int64_t orgID, int64_t teamID, int64_t userID);

/// `models::ErrTeamNotFound` or `models::ErrUserAlreadyInTeam` when it cannot be done.
Result<> AddMember(sqlstore::DBSession& session, const models::AddTeamMemberCommand& command);

/// `models::ErrTeamMemberNotFound` when the user is no member.
Result<> UpdateMember(sqlstore::DBSession& session, const models::UpdateTeamMemberCommand& command);

/// `UpdateMember` for a member, `AddMember` for anybody else.
Result<> AddOrUpdateTeamMemberHook(sqlstore::DBSession& session, int64_t userID, int64_t orgID, int64_t teamID,
                                   bool isExternal, models::PermissionType permission);

/// `models::ErrTeamNotFound` or `models::ErrTeamMemberNotFound` when there is nothing to remove.
Result<> RemoveTeamMember(sqlstore::DBSession& session, const models::RemoveTeamMemberCommand& command);

}  // namespace lumeris::team
