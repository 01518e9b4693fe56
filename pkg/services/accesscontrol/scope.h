#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

/// A scope says what a permission is about: "kind:attribute:value", or a wildcard such as "kind:*".
namespace lumeris::accesscontrol {

inline constexpr std::string_view ScopeTeamsAll = "teams:*";

/// The parts joined by ":".
std::string Scope(std::initializer_list<std::string_view> parts);

struct Wildcards {
  std::vector<std::string> Scopes;

  bool Contains(std::string_view scope) const;
};

/// The scopes that grant everything under a prefix: for "teams:id:" they are "*", "teams:*" and "teams:id:*".
Wildcards WildcardsFromPrefix(std::string_view prefix);

}  // namespace lumeris::accesscontrol
