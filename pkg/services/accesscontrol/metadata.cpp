/*
 * Turns a caller's permissions, which are scopes grouped by action, into plain maps from action to
 * true. The functions work only on what they are handed: they neither load permissions nor decide
 * about a request.
 */
#include "pkg/services/accesscontrol/metadata.h"

#include <algorithm>

#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris::accesscontrol {

std::map<std::string, Metadata> GetResourcesMetadata(const user::PermissionSet& permissions, std::string_view prefix,
                                                     const std::set<std::string>& resourceIDs) {
  const Wildcards wildcards = WildcardsFromPrefix(prefix);
  const auto isWildcard = [&](const std::string& scope) { return wildcards.Contains(scope); };
  std::map<std::string, Metadata> metadata;
  for (const auto& [action, scopes] : permissions) {
    // Such a wildcard reaches each listed id, even an empty one, so the action's single scopes
    // needn't be compared.
    if (std::ranges::any_of(scopes.Patterns(), isWildcard)) {
      for (const std::string& id : resourceIDs) {
        metadata[id][action] = true;
      }
      continue;
    }
    for (const std::string& scope : scopes.All()) {
      // A scope that is just the prefix names no resource. What follows the prefix is the id as a
      // whole, colons included: "folders:uid:a:b" gives "a:b".
      if (scope.size() > prefix.size() && scope.starts_with(prefix)) {
        if (const auto id = resourceIDs.find(scope.substr(prefix.size())); id != resourceIDs.end()) {
          metadata[*id][action] = true;
        }
      }
    }
  }
  return metadata;
}

Metadata MergeMeta(std::string_view prefix, Metadata target, const Metadata& toMerge) {
  for (const auto& [action, allowed] : toMerge) {
    if (action.starts_with(prefix)) {
      target[action] = allowed;
    }
  }
  return target;
}

Metadata BuildPermissionsMap(const user::PermissionSet& permissions) {
  Metadata actions;
  for (const auto& [action, scopes] : permissions) {
    actions[action] = true;
  }
  return actions;
}

}  // namespace lumeris::accesscontrol
