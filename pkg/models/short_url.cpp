/*
 * Lists the fields of a stored short URL for the records library.
 */
#include "pkg/models/short_url.h"

namespace lumeris::models {

DESCRIBE(ShortUrl, FIELD(Id), FIELD(OrgId), FIELD(Uid), FIELD(Path), FIELD(CreatedBy), FIELD(CreatedAt),
         FIELD(LastSeenAt));

}  // namespace lumeris::models
