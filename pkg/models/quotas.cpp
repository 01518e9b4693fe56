/*
 * Describes quota rows, scopes, reports and updates. The keys in JSON use snake case, such as
 * "org_id", where organisation records write "orgId".
 */
#include "pkg/models/quotas.h"

namespace lumeris::models {

DESCRIBE(Quota, FIELD(Id), FIELD(OrgId), FIELD(UserId), FIELD(Target), FIELD(Limit), FIELD(Created), FIELD(Updated));

DESCRIBE(QuotaScope, FIELD(Name), FIELD(Target), FIELD(DefaultLimit));

DESCRIBE(OrgQuotaDTO, FIELD(OrgId, .json = "org_id"), FIELD(Target, .json = "target"), FIELD(Limit, .json = "limit"),
         FIELD(Used, .json = "used"));

DESCRIBE(UserQuotaDTO, FIELD(UserId, .json = "user_id"), FIELD(Target, .json = "target"), FIELD(Limit, .json = "limit"),
         FIELD(Used, .json = "used"));

// Carries no owner's id, unlike the two reports above, because the limit holds for the whole
// server.
DESCRIBE(GlobalQuotaDTO, FIELD(Target, .json = "target"), FIELD(Limit, .json = "limit"), FIELD(Used, .json = "used"));

// The organisation stays out of JSON, so the caller must set it; the user's quota below works
// alike.
DESCRIBE(UpdateOrgQuotaCmd, FIELD(Target, .json = "target"), FIELD(Limit, .json = "limit"), FIELD(OrgId, .json = "-"));

DESCRIBE(UpdateUserQuotaCmd, FIELD(Target, .json = "target"), FIELD(Limit, .json = "limit"),
         FIELD(UserId, .json = "-"));

}  // namespace lumeris::models
