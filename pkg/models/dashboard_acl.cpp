#include "pkg/models/dashboard_acl.h"

namespace lumeris::models {

DESCRIBE(DashboardACL, FIELD(Id), FIELD(OrgID, .orm = "org_id"), FIELD(DashboardID, .orm = "dashboard_id"),
         FIELD(UserID, .orm = "user_id"), FIELD(TeamID, .orm = "team_id"), FIELD(Role), FIELD(Permission),
         FIELD(Created), FIELD(Updated));

DESCRIBE(DashboardACLInfoDTO, FIELD(OrgId, .json = "-"), FIELD(DashboardId, .json = "dashboardId,omitempty"),
         FIELD(FolderId, .json = "folderId,omitempty"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"), FIELD(UserId, .json = "userId"), FIELD(UserLogin, .json = "userLogin"),
         FIELD(UserEmail, .json = "userEmail"), FIELD(UserAvatarUrl, .json = "userAvatarUrl"),
         FIELD(TeamId, .json = "teamId"), FIELD(TeamEmail, .json = "teamEmail"),
         FIELD(TeamAvatarUrl, .json = "teamAvatarUrl"), FIELD(Team, .json = "team"),
         FIELD(Role, .json = "role,omitempty"), FIELD(Permission, .json = "permission"),
         FIELD(PermissionName, .json = "permissionName"), FIELD(Uid, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(Slug, .json = "slug"), FIELD(IsFolder, .json = "isFolder"), FIELD(Url, .json = "url"),
         FIELD(Inherited, .json = "inherited"));

bool DashboardACLInfoDTO::IsDuplicateOf(const DashboardACLInfoDTO& other) const {
  const bool sameUserId = UserId == other.UserId;
  const bool sameTeamId = TeamId == other.TeamId;
  if (UserId > 0 || TeamId > 0) {
    return (UserId > 0 && sameUserId) || (TeamId > 0 && sameTeamId);
  }
  return Role.has_value() && Role == other.Role && sameUserId && sameTeamId;
}

}  // namespace lumeris::models
