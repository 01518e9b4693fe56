#include "pkg/models/team.h"

namespace lumeris::models {

DESCRIBE(TeamDTO, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "orgId"), FIELD(Name, .json = "name"),
         FIELD(Email, .json = "email"), FIELD(AvatarUrl, .json = "avatarUrl"),
         FIELD(MemberCount, .json = "memberCount"), FIELD(Permission, .json = "permission"),
         FIELD(AccessControl, .json = "accessControl", .emptyAsNull = true));

}  // namespace lumeris::models
