/*
 * Gives team memberships and their commands the fields and JSON names. In the commands, "-" marks
 * what the calling code has to fill in because JSON does not carry it.
 */
#include "pkg/models/team_member.h"

namespace lumeris::models {

DESCRIBE(TeamMember, FIELD(Id), FIELD(OrgId), FIELD(TeamId), FIELD(UserId), FIELD(External), FIELD(Permission),
         FIELD(Created), FIELD(Updated));

// `External` does not appear in the JSON, though `auth_module` does.
DESCRIBE(TeamMemberDTO, FIELD(OrgId, .json = "orgId"), FIELD(TeamId, .json = "teamId"), FIELD(UserId, .json = "userId"),
         FIELD(External, .json = "-"), FIELD(AuthModule, .json = "auth_module"), FIELD(Email, .json = "email"),
         FIELD(Name, .json = "name"), FIELD(Login, .json = "login"), FIELD(AvatarUrl, .json = "avatarUrl"),
         FIELD(Labels, .json = "labels"), FIELD(Permission, .json = "permission"));

// The body names only the user, so a permission in it has no effect.
DESCRIBE(AddTeamMemberCommand, FIELD(UserId, .json = "userId", .binding = "Required"), FIELD(OrgId, .json = "-"),
         FIELD(TeamId, .json = "-"), FIELD(External, .json = "-"), FIELD(Permission, .json = "-"));

// The body brings only the new permission; the three ids that find the membership come from the
// caller.
DESCRIBE(UpdateTeamMemberCommand, FIELD(UserId, .json = "-"), FIELD(OrgId, .json = "-"), FIELD(TeamId, .json = "-"),
         FIELD(Permission, .json = "permission"));

}  // namespace lumeris::models
