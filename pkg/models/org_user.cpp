/*
 * Describes the commands and results about members of an organisation, and so settles which fields
 * a request can fill and which an answer shows.
 */
#include "pkg/models/org_user.h"

namespace lumeris::models {

// A request gives the login or address and the role. The remaining fields are kept out of JSON and
// must be set by code, UserId above all, since the store goes by it.
DESCRIBE(AddOrgUserCommand, FIELD(LoginOrEmail, .json = "loginOrEmail", .binding = "Required"),
         FIELD(Role, .json = "role", .binding = "Required"), FIELD(OrgId, .json = "-"), FIELD(UserId, .json = "-"),
         FIELD(AllowAddingServiceAccount, .json = "-"));

DESCRIBE(UpdateOrgUserCommand, FIELD(Role, .json = "role", .binding = "Required"), FIELD(OrgId, .json = "-"),
         FIELD(UserId, .json = "-"));

DESCRIBE(OrgUserDTO, FIELD(OrgId, .json = "orgId"), FIELD(UserId, .json = "userId"), FIELD(Email, .json = "email"),
         FIELD(Name, .json = "name"), FIELD(AvatarUrl, .json = "avatarUrl"), FIELD(Login, .json = "login"),
         FIELD(Role, .json = "role"), FIELD(LastSeenAt, .json = "lastSeenAt"), FIELD(Updated, .json = "-"),
         FIELD(Created, .json = "-"), FIELD(LastSeenAtAge, .json = "lastSeenAtAge"),
         FIELD(AccessControl, .json = "accessControl,omitempty"), FIELD(IsDisabled, .json = "isDisabled"));

// "OrgUsers" is capitalised unlike its neighbours; clients read this key, so it can't be changed
// freely.
DESCRIBE(SearchOrgUsersQueryResult, FIELD(TotalCount, .json = "totalCount"), FIELD(OrgUsers, .json = "OrgUsers"),
         FIELD(Page, .json = "page"), FIELD(PerPage, .json = "perPage"));

}  // namespace lumeris::models
