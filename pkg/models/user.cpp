/*
 * Gives the fields of the account commands and results their JSON names, and converts the module
 * column of a user search. Reading yields a list of one module; writing ignores the list.
 */
#include "pkg/models/user.h"

namespace lumeris::models {

// `UserId` and `IsOwnChange` have "-" in place of a JSON name, the usual mark for a field that
// stays out of JSON, so the calling code has to set them.
DESCRIBE(UpdateUserCommand, FIELD(Name, .json = "name"), FIELD(Email, .json = "email"), FIELD(Login, .json = "login"),
         FIELD(Theme, .json = "theme"), FIELD(UserId, .json = "-"), FIELD(IsOwnChange, .json = "-"));

DESCRIBE(ChangeUserPasswordCommand, FIELD(OldPassword, .json = "oldPassword"),
         FIELD(NewPassword, .json = "newPassword"), FIELD(UserId, .json = "-"), FIELD(ReplacedHash, .json = "-"));

DESCRIBE(UserProfileDTO, FIELD(Id, .json = "id"), FIELD(Email, .json = "email"), FIELD(Name, .json = "name"),
         FIELD(Login, .json = "login"), FIELD(Theme, .json = "theme"), FIELD(OrgId, .json = "orgId,omitempty"),
         FIELD(IsZephrinAdmin, .json = "isZephrinAdmin"), FIELD(IsDisabled, .json = "isDisabled"),
         FIELD(IsExternal, .json = "isExternal"), FIELD(AuthLabels, .json = "authLabels"),
         FIELD(UpdatedAt, .json = "updatedAt"), FIELD(CreatedAt, .json = "createdAt"),
         FIELD(AvatarUrl, .json = "avatarUrl"), FIELD(AccessControl, .json = "accessControl,omitempty"));

DESCRIBE_AS(AuthModuleConversion, std::vector<std::string>);

DESCRIBE(UserSearchHitDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Login, .json = "login"),
         FIELD(Email, .json = "email"), FIELD(AvatarUrl, .json = "avatarUrl"), FIELD(IsAdmin, .json = "isAdmin"),
         FIELD(IsDisabled, .json = "isDisabled"), FIELD(LastSeenAt, .json = "lastSeenAt"),
         FIELD(LastSeenAtAge, .json = "lastSeenAtAge"), FIELD(AuthLabels, .json = "authLabels"),
         FIELD(AuthModule, .json = "-"));

// An empty list of users is written as null, not as [].
DESCRIBE(SearchUserQueryResult, FIELD(TotalCount, .json = "totalCount"),
         FIELD(Users, .json = "users", .emptyAsNull = true), FIELD(Page, .json = "page"),
         FIELD(PerPage, .json = "perPage"));

// Replaces what was there: "ldap" gives {"ldap"}. Empty text still gives a list with one empty
// entry, not an empty list.
Result<> AuthModuleConversion::FromDB(std::string_view stored) {
  Modules = {std::string(stored)};
  return {};
}

// Whatever `Modules` holds, the result is empty text and not the absent value.
Result<std::optional<std::string>> AuthModuleConversion::ToDB() const {
  return std::optional<std::string>("");
}

}  // namespace lumeris::models
