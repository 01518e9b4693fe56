/*
 * Gives the JSON keys for updating a dashboard's access list; an item without a role drops "role".
 */
#include "pkg/api/dtos/dashboard_acl.h"

namespace lumeris::dtos {

DESCRIBE(DashboardACLUpdateItem, FIELD(UserID, .json = "userId"), FIELD(TeamID, .json = "teamId"),
         FIELD(Role, .json = "role,omitempty"), FIELD(Permission, .json = "permission"));

DESCRIBE(UpdateDashboardACLCommand, FIELD(Items, .json = "items"));

}  // namespace lumeris::dtos
