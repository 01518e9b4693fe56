/*
 * Ties the API key records to their column names in the database and to their JSON names in
 * requests.
 */
#include "pkg/services/apikey/apikey.h"

namespace lumeris::apikey {

DESCRIBE(APIKey, FIELD(Id, .db = "id"), FIELD(OrgId, .db = "org_id"), FIELD(Name, .db = "name"),
         FIELD(Key, .db = "key"), FIELD(Role, .db = "role"), FIELD(Created, .db = "created"),
         FIELD(Updated, .db = "updated"), FIELD(LastUsedAt, .orm = "last_used_at", .db = "last_used_at"),
         FIELD(Expires, .db = "expires"), FIELD(ServiceAccountId, .db = "service_account_id"),
         FIELD(IsRevoked, .orm = "is_revoked", .db = "is_revoked"));

// The name "-" keeps a field out of the JSON, so the calling code must set the organisation, the
// hash and the service account itself.
DESCRIBE(AddCommand, FIELD(Name, .json = "name", .binding = "Required"),
         FIELD(Role, .json = "role", .binding = "Required"), FIELD(OrgId, .json = "-"), FIELD(Key, .json = "-"),
         FIELD(SecondsToLive, .json = "secondsToLive"), FIELD(ServiceAccountID, .json = "-"));

DESCRIBE(DeleteCommand, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "-"));

}  // namespace lumeris::apikey
