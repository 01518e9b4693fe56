#include "pkg/services/accesscontrol/role.h"

namespace lumeris::accesscontrol {

DESCRIBE(Permission, FIELD(ID, .json = "-", .orm = "pk autoincr 'id'"), FIELD(RoleID, .json = "-", .orm = "role_id"),
         FIELD(Action, .json = "action"), FIELD(Scope, .json = "scope"), FIELD(Updated, .json = "updated"),
         FIELD(Created, .json = "created"));

DESCRIBE(Role, FIELD(ID, .json = "-", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "-", .orm = "org_id"),
         FIELD(Version, .json = "version"), FIELD(UID, .json = "uid", .orm = "uid"), FIELD(Name, .json = "name"),
         FIELD(DisplayName, .json = "displayName"), FIELD(Group, .json = "group", .orm = "group_name"),
         FIELD(Description, .json = "description"), FIELD(Hidden, .json = "hidden"), FIELD(Updated, .json = "updated"),
         FIELD(Created, .json = "created"));

DESCRIBE(UserRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "orgId", .orm = "org_id"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(UserID, .json = "userId", .orm = "user_id"),
         FIELD(Created));

DESCRIBE(TeamRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "orgId", .orm = "org_id"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(TeamID, .json = "teamId", .orm = "team_id"),
         FIELD(Created));

DESCRIBE(BuiltinRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(OrgID, .json = "orgId", .orm = "org_id"), FIELD(Role),
         FIELD(Updated), FIELD(Created));

}  // namespace lumeris::accesscontrol
