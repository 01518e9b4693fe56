/*
 * Describes the fields of the records in the header: their names in JSON, their columns where
 * these differ, and which of them a request must have. A "-" keeps a field out of that mapping.
 */
#include "pkg/services/serviceaccounts/models.h"

namespace lumeris::serviceaccounts {

DESCRIBE(CreateServiceAccountForm, FIELD(Name, .json = "name", .binding = "Required"), FIELD(Role, .json = "role"),
         FIELD(IsDisabled, .json = "isDisabled"));

// Unlike in the form for creating, the name is not required, because an absent field means no
// change.
DESCRIBE(UpdateServiceAccountForm, FIELD(Name, .json = "name"), FIELD(Role, .json = "role"),
         FIELD(IsDisabled, .json = "isDisabled"));

DESCRIBE(ServiceAccountDTO, FIELD(Id, .json = "id", .orm = "user_id"), FIELD(Name, .json = "name"),
         FIELD(Login, .json = "login"), FIELD(OrgId, .json = "orgId"), FIELD(IsDisabled, .json = "isDisabled"),
         FIELD(Role, .json = "role"), FIELD(Tokens, .json = "tokens", .orm = "-"),
         FIELD(AvatarUrl, .json = "avatarUrl", .orm = "-"),
         FIELD(AccessControl, .json = "accessControl,omitempty", .orm = "-"));

// An empty `Teams` is written as null, and a `Tokens` of 0 is left out. The search entry above has
// no such option on its `Tokens`.
DESCRIBE(ServiceAccountProfileDTO, FIELD(Id, .json = "id", .orm = "user_id"), FIELD(Name, .json = "name"),
         FIELD(Login, .json = "login"), FIELD(OrgId, .json = "orgId"), FIELD(IsDisabled, .json = "isDisabled"),
         FIELD(Created, .json = "createdAt"), FIELD(Updated, .json = "updatedAt"),
         FIELD(AvatarUrl, .json = "avatarUrl", .orm = "-"), FIELD(Role, .json = "role"),
         FIELD(Teams, .json = "teams", .orm = "-", .emptyAsNull = true),
         FIELD(Tokens, .json = "tokens,omitempty", .orm = "-"),
         FIELD(AccessControl, .json = "accessControl,omitempty", .orm = "-"));

DESCRIBE(SearchServiceAccountsResult, FIELD(TotalCount, .json = "totalCount"),
         FIELD(ServiceAccounts, .json = "serviceAccounts"), FIELD(Page, .json = "page"),
         FIELD(PerPage, .json = "perPage"));

// A request body can set neither the organisation nor the hash, so the code that handles it must
// fill in both.
DESCRIBE(AddServiceAccountTokenCommand, FIELD(Name, .json = "name", .binding = "Required"), FIELD(OrgId, .json = "-"),
         FIELD(Key, .json = "-"), FIELD(SecondsToLive, .json = "secondsToLive"));

DESCRIBE(APIKeysMigrationStatus, FIELD(Migrated, .json = "migrated"));

// The query that counts must name its two result columns like this.
DESCRIBE(Stats, FIELD(ServiceAccounts, .orm = "serviceaccounts"), FIELD(Tokens, .orm = "serviceaccount_tokens"));

}  // namespace lumeris::serviceaccounts
