/*
 * Reads and changes single rows of team_member in a session that the caller owns, so the caller's
 * transaction decides whether a change stays. Adding and updating first ask whether the membership
 * exists, then use a common insert or permission update; the hook chooses between those two
 * instead of failing.
 */
#include "pkg/services/team/membership.h"

#include "base/tasks/clock.h"
#include "brelko/engine.h"
#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::team {
namespace {

using models::PermissionType;
using sqlstore::DBSession;

// Sets only the table and the condition; nothing runs until the caller chains `Exist`, `Update` or
// `Delete` onto the result.
brelko::Session& Membership(DBSession& session, int64_t orgID, int64_t teamID, int64_t userID) {
  return session.Table("team_member").Where("org_id=? and team_id=? and user_id=?", orgID, teamID, userID);
}

Result<> Insert(DBSession& session, const models::AddTeamMemberCommand& command) {
  // Keeps a membership's org_id equal to its team's, which the join in the team listings relies
  // on.
  TRY(CheckTeamExists(session, command.OrgId, command.TeamId));
  const Time now = session.GetEngine().GetClock().Now();
  models::TeamMember member{
      .OrgId = command.OrgId,
      .TeamId = command.TeamId,
      .UserId = command.UserId,
      .External = command.External,
      .Permission = command.Permission,
      .Created = now,
      .Updated = now,
  };
  return session.Insert(member).Status();
}

Result<> SetPermission(DBSession& session, const models::UpdateTeamMemberCommand& command) {
  // Anything but Admin becomes None here, so View is stored as None. `Insert` keeps the permission
  // as given.
  const PermissionType stored =
      command.Permission == PermissionType::Admin ? PermissionType::Admin : PermissionType::None;
  // `Cols` limits the write to the permission; the other fields of the `TeamMember` are unset and
  // must not reach the row.
  return Membership(session, command.OrgId, command.TeamId, command.UserId)
      .Cols("permission")
      .Update(models::TeamMember{.Permission = stored})
      .Status();
}

}  // namespace

Result<> CheckTeamExists(DBSession& session, int64_t orgID, int64_t teamID) {
  if (!TRY(session.Table("team").Where("org_id=? and id=?", orgID, teamID).Exist())) {
    return models::ErrTeamNotFound;
  }
  return {};
}

Result<bool> IsMember(DBSession& session, int64_t orgID, int64_t teamID, int64_t userID) {
  return Membership(session, orgID, teamID, userID).Exist();
}

Result<> AddMember(DBSession& session, const models::AddTeamMemberCommand& command) {
  if (TRY(IsMember(session, command.OrgId, command.TeamId, command.UserId))) {
    return models::ErrUserAlreadyInTeam;
  }
  return Insert(session, command);
}

Result<> UpdateMember(DBSession& session, const models::UpdateTeamMemberCommand& command) {
  if (!TRY(IsMember(session, command.OrgId, command.TeamId, command.UserId))) {
    return models::ErrTeamMemberNotFound;
  }
  return SetPermission(session, command);
}

Result<> AddOrUpdateTeamMemberHook(DBSession& session, int64_t userID, int64_t orgID, int64_t teamID, bool isExternal,
                                   PermissionType permission) {
  // For an existing member `isExternal` is ignored: the stored flag stays as it was inserted.
  if (TRY(IsMember(session, orgID, teamID, userID))) {
    return SetPermission(session, {.UserId = userID, .OrgId = orgID, .TeamId = teamID, .Permission = permission});
  }
  return Insert(session,
                {.UserId = userID, .OrgId = orgID, .TeamId = teamID, .External = isExternal, .Permission = permission});
}

Result<> RemoveTeamMember(DBSession& session, const models::RemoveTeamMemberCommand& command) {
  // Comes first so that an unknown team is told apart from a user who is no member of a known one.
  TRY(CheckTeamExists(session, command.OrgId, command.TeamId));
  if (TRY(Membership(session, command.OrgId, command.TeamId, command.UserId).Delete(models::TeamMember{})) == 0) {
    return models::ErrTeamMemberNotFound;
  }
  return {};
}

}  // namespace lumeris::team
