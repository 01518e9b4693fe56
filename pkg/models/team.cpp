/*
 * Gives teams and their commands the fields and JSON names. The commands keep `OrgId` out of JSON,
 * so a request's body cannot choose the organisation.
 */
#include "pkg/models/team.h"

namespace lumeris::models {

DESCRIBE(Team, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "orgId"), FIELD(Name, .json = "name"),
         FIELD(Email, .json = "email"), FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"));

// An `AccessControl` without entries is written as null and not as an empty object.
DESCRIBE(TeamDTO, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "orgId"), FIELD(Name, .json = "name"),
         FIELD(Email, .json = "email"), FIELD(AvatarUrl, .json = "avatarUrl"),
         FIELD(MemberCount, .json = "memberCount"), FIELD(Permission, .json = "permission"),
         FIELD(AccessControl, .json = "accessControl", .emptyAsNull = true));

// A team needs a name from the start, but may lack an address.
DESCRIBE(CreateTeamCommand, FIELD(Name, .json = "name", .binding = "Required"), FIELD(Email, .json = "email"),
         FIELD(OrgId, .json = "-"));

// `Name` is not required here, since an empty one means no change.
DESCRIBE(UpdateTeamCommand, FIELD(Id), FIELD(Name), FIELD(Email), FIELD(OrgId, .json = "-"));

DESCRIBE(SearchTeamQueryResult, FIELD(TotalCount, .json = "totalCount"), FIELD(Teams, .json = "teams"),
         FIELD(Page, .json = "page"), FIELD(PerPage, .json = "perPage"));

}  // namespace lumeris::models
