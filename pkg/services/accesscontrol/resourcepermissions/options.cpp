/*
 * Gives Assignments its JSON names and lists the levels of a kind of resource from fewest to most
 * actions.
 */
#include "pkg/services/accesscontrol/resourcepermissions/options.h"

#include <algorithm>

namespace lumeris::resourcepermissions {

DESCRIBE(Assignments, FIELD(Users, .json = "users"), FIELD(Teams, .json = "teams"),
         FIELD(BuiltInRoles, .json = "builtInRoles"));

std::vector<std::string> Options::Levels() const {
  std::vector<std::string> levels;
  for (const auto& [level, actions] : PermissionsToActions) {
    levels.push_back(level);
  }
  // The map yields the names alphabetically, so "Admin" with five actions stands before "View"
  // with one until this sorts them. Levels of equal size come in no guaranteed order.
  std::ranges::sort(levels, {}, [this](const std::string& level) { return PermissionsToActions.at(level).size(); });
  return levels;
}

}  // namespace lumeris::resourcepermissions
