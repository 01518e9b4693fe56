#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

namespace lumeris::user {
class PermissionSet;
}

namespace lumeris::accesscontrol {

/// The actions that the caller may take on one resource, each with true: the member "accessControl" of API answers.
using Metadata = std::map<std::string, bool>;

/// What the permissions allow on each of the resources, whose ids follow `prefix` in their scopes. A resource on which
/// nothing is allowed has no entry.
std::map<std::string, Metadata> GetResourcesMetadata(const user::PermissionSet& permissions, std::string_view prefix,
                                                     const std::set<std::string>& resourceIDs);

/// `target` with those actions of `toMerge` that begin with `prefix`.
Metadata MergeMeta(std::string_view prefix, Metadata target, const Metadata& toMerge);

/// Every action that is allowed in any scope.
Metadata BuildPermissionsMap(const user::PermissionSet& permissions);

}  // namespace lumeris::accesscontrol
