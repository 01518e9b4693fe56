/*
 * Turns collected permissions into an index that is no longer changed, and looks actions and
 * scopes up in it. Sorting is done once, on construction, so that look-ups can rely on the order.
 * Copies of a set share one index.
 */
#include "pkg/services/user/permission_set.h"

#include <algorithm>

namespace lumeris::user {

DESCRIBE_OPAQUE(PermissionSet);

// The partition must be stable, because HasPlain needs a sorted tail. From b, a*, b, a come first
// a, a*, b and then a*, a, b with a patternCount of 1.
HeldScopes::HeldScopes(std::vector<std::string> held) : scopes(std::move(held)) {
  std::ranges::sort(scopes);
  scopes.erase(std::unique(scopes.begin(), scopes.end()), scopes.end());
  const auto isPattern = [](const std::string& scope) { return scope.contains('*') || scope.contains('?'); };
  patternCount = std::stable_partition(scopes.begin(), scopes.end(), isPattern) - scopes.begin();
}

bool HeldScopes::HasPlain(std::string_view scope) const {
  return std::ranges::binary_search(All().subspan(patternCount), scope);
}

PermissionSet::PermissionSet(ScopesByAction permissions) {
  Actions indexed;
  for (auto& [action, scopes] : permissions) {
    indexed.emplace_hint(indexed.end(), action, std::move(scopes));
  }
  actions = std::make_shared<const Actions>(std::move(indexed));
}

PermissionSet::PermissionSet(std::initializer_list<ScopesByAction::value_type> permissions)
    : PermissionSet(ScopesByAction(permissions)) {}

const HeldScopes* PermissionSet::Find(std::string_view action) const {
  const auto found = All().find(action);
  return found != end() ? &found->second : nullptr;
}

const PermissionSet::Actions& PermissionSet::All() const {
  // A set made by default has no index. Its begin and end must still belong to the same map, hence
  // one static empty map.
  static const Actions none;
  return actions ? *actions : none;
}

}  // namespace lumeris::user
