/*
 * Picks the organisation in which a role from an outside identity source takes effect, logging the
 * choice without changing any membership itself.
 */
#include "pkg/login/external_role.h"

#include "base/logging/logger.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/setting/cfg.h"

namespace lumeris::login {

int64_t OrgOfExternalRole(const setting::Cfg& cfg, const roletype::RoleType& role, const logging::Logger& logger) {
  // Auto-assignment needs a positive id as well: switched on with id 0, it still gives
  // organisation 1.
  const bool assigned = cfg.AutoAssignOrg && cfg.AutoAssignOrgId > 0;
  const int64_t orgID = assigned ? cfg.AutoAssignOrgId : 1;
  logger.Debug(assigned ? "The user has a role assignment and organization membership is auto-assigned"
                        : "The user has a role assignment and organization membership is not auto-assigned",
               "role", role, "orgId", orgID);
  return orgID;
}

}  // namespace lumeris::login
