#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

/// A scope says what a permission is about: "kind:attribute:value", or a wildcard such as "kind:*".
namespace lumeris::accesscontrol {

inline constexpr errors::Named ErrInvalidScope{"invalid scope"};

/// The parts joined by ":".
std::string Scope(std::initializer_list<std::string_view> parts);

/// Stands in a scope for a parameter of the route, such as ":uid", which the route's guard fills in.
std::string Parameter(std::string_view name);

/// "dashboards:uid:" of "dashboards:uid:abc:x". A scope of fewer than three parts is all prefix.
std::string_view ScopePrefix(std::string_view scope);

/// What follows the prefix.
std::string_view ScopeSuffix(std::string_view scope);

/// The suffix as a number, or as a text that is not empty; `ErrInvalidScope` otherwise.
Result<int64_t> ParseScopeID(std::string_view scope);
Result<std::string> ParseScopeUID(std::string_view scope);

/// Whether "*" and "?" stand at most in the last position, and a "*" there alone or after ":" or "/".
bool ValidateScope(std::string_view scope);

/// Makes the scopes of one kind of resource.
struct ScopeProvider {
  std::string_view Root;

  std::string GetResourceAllScope() const { return Scope({Root, "*"}); }
  std::string GetResourceAllIDScope() const { return GetResourceScope("*"); }
  std::string GetResourceScope(std::string_view id) const { return Scope({Root, "id", id}); }
  std::string GetResourceScopeUID(std::string_view uid) const { return Scope({Root, "uid", uid}); }
  std::string GetResourceScopeName(std::string_view name) const { return Scope({Root, "name", name}); }
  std::string GetResourceScopeType(std::string_view type) const { return Scope({Root, "type", type}); }
};

struct Wildcards {
  std::vector<std::string> Scopes;

  bool Contains(std::string_view scope) const;
};

/// The scopes that grant everything under a prefix: for "teams:id:" they are "*", "teams:*" and "teams:id:*".
Wildcards WildcardsFromPrefix(std::string_view prefix);

/// "users" are the members of an organisation, "global.users" the accounts of the whole server.
inline constexpr std::string_view ScopeUsersAll = "users:*";
inline constexpr std::string_view ScopeGlobalUsersAll = "global.users:*";
inline constexpr std::string_view ScopeSettingsAll = "settings:*";

inline constexpr std::string_view ScopeTeamsAll = "teams:*";
inline constexpr std::string_view TeamByURLParamScope = R"(teams:id:{{ index .URLParams ":teamId" }})";

inline constexpr ScopeProvider AnnotationScopeProvider{"annotations"};
inline constexpr std::string_view AnnotationsAllScope = "annotations:*";
inline constexpr std::string_view AnnotationByURLParamScope =
    R"(annotations:id:{{ index .URLParams ":annotationId" }})";
inline constexpr std::string_view AnnotationsDashboardTypeScope = "annotations:type:dashboard";
inline constexpr std::string_view AnnotationsOrganizationTypeScope = "annotations:type:organization";

}  // namespace lumeris::accesscontrol
