#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"

namespace lumeris::user {

/// The scopes in which each action is allowed, while they are being collected.
using ScopesByAction = std::map<std::string, std::vector<std::string>, std::less<>>;

/// The scopes in which one action is allowed, each once. Somebody may hold thousands, so they are laid out for
/// searching.
class HeldScopes {
 public:
  explicit HeldScopes(std::vector<std::string> scopes);

  std::span<const std::string> All() const { return scopes; }

  /// The few that have a "*" or a "?" in them, and so need more than a comparison.
  std::span<const std::string> Patterns() const { return All().first(patternCount); }

  /// Whether `scope` is among those that are no patterns. Takes logarithmic time.
  bool HasPlain(std::string_view scope) const;

 private:
  std::vector<std::string> scopes;  ///< The patterns, then the others; both sorted.
  size_t patternCount = 0;
};

/// What somebody may do in one organisation. That never changes and is shared by all copies, so a cache can hand it to
/// any number of requests.
///
///   for (const auto& [action, scopes] : permissions) ...
class PermissionSet {
 public:
  using Actions = std::map<std::string, HeldScopes, std::less<>>;

  PermissionSet() = default;
  PermissionSet(ScopesByAction permissions);
  PermissionSet(std::initializer_list<ScopesByAction::value_type> permissions);

  /// Null when the action is not allowed at all.
  const HeldScopes* Find(std::string_view action) const;

  Actions::const_iterator begin() const { return All().begin(); }
  Actions::const_iterator end() const { return All().end(); }

  /// Access control numbers what it hands out for users whose permissions it keeps in memory, to know what is newer. 0
  /// for any other set, such as that of a made-up user: it is never replaced by what the user's roles would allow.
  uint64_t Number = 0;

 private:
  const Actions& All() const;

  std::shared_ptr<const Actions> actions;
};
RECORD(PermissionSet);

}  // namespace lumeris::user
