/*
 * Gives the command its JSON field names and tests whether one permission entry covers a list of
 * actions.
 */
#include "pkg/services/accesscontrol/permissions_service.h"

#include <algorithm>

namespace lumeris::accesscontrol {

DESCRIBE(SetResourcePermissionCommand, FIELD(UserID, .json = "userId,omitempty"),
         FIELD(TeamID, .json = "teamId,omitempty"), FIELD(BuiltinRole, .json = "builtInRole,omitempty"),
         FIELD(Permission, .json = "permission"));

bool ResourcePermission::Contains(const std::vector<std::string>& actions) const {
  const auto isHeld = [&](const std::string& action) { return std::ranges::find(Actions, action) != Actions.end(); };
  // The size test spares the search, and counts on `actions` having no duplicates.
  return Actions.size() >= actions.size() && std::ranges::all_of(actions, isHeld);
}

}  // namespace lumeris::accesscontrol
