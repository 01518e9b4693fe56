#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/scope.h"

namespace lumeris::user {
class PermissionSet;
}

namespace lumeris::accesscontrol {

/// Rewrites one scope into any number of scopes.
using ScopeAttributeMutator = std::function<Result<std::vector<std::string>>(const Context&, const std::string& scope)>;

/// A question about somebody's permissions. A plain value that never changes. Wherever one is asked for, an action
/// will do, or an action and a scope in braces:
///
///   authorize(RequireOrgAdmin, ActionOrgUsersRead)
///   authorize(RequireOrgAdmin, {ActionTeamsRead, TeamByURLParamScope})
///   authorize(RequireOrgAdmin, EvalAll(ActionTeamsRead, EvalAny(ActionTeamsCreate, ActionTeamsWrite)))
class Evaluator {
 public:
  /// The action, in whatever scope.
  Evaluator(std::string_view action);
  Evaluator(std::string_view action, std::string_view scope);

  /// The action in at least one of the scopes; without scopes, in whatever scope.
  static Evaluator OnAnyOf(std::string_view action, std::vector<std::string> scopes);

  /// Without children `AllOf` passes and `AnyOf` does not.
  static Evaluator AllOf(std::vector<Evaluator> children);
  static Evaluator AnyOf(std::vector<Evaluator> children);

  /// A held scope grants one that is asked for when they are equal, or when it ends in "*" and the other begins with
  /// the rest of it. Empty and invalid scopes grant nothing.
  bool Evaluate(const user::PermissionSet& permissions) const;

  /// The same question with every scope rewritten, or the first failure. An action of whose scopes none is left is
  /// granted to nobody.
  Result<Evaluator> MutateScopes(const Context& ctx, const ScopeAttributeMutator& mutate) const;

  /// Its own and those of its children.
  std::vector<std::string> Scopes() const;

  /// For users: "any of teams:create, teams:write".
  std::string String() const;

  /// For the log: "action:teams:read scopes:teams:id:5".
  std::string GoString() const;

 private:
  enum class Kind : uint8_t { Action, ScopedAction, All, Any };

  Evaluator(Kind kind, std::vector<Evaluator> children);

  Kind kind;
  std::string action;
  std::vector<std::string> scopes;
  std::vector<Evaluator> children;
};

Evaluator EvalPermission(std::string_view action, const auto&... scopes) {
  return Evaluator::OnAnyOf(action, {std::string(scopes)...});
}

/// The children are evaluators or actions.
Evaluator EvalAll(const auto&... children) {
  return Evaluator::AllOf({Evaluator(children)...});
}

Evaluator EvalAny(const auto&... children) {
  return Evaluator::AnyOf({Evaluator(children)...});
}

// Who may open a page; both its route and the menu ask. Not for use before `main`.
extern const Evaluator TeamsPageAccess;
extern const Evaluator TeamEditAccess;
extern const Evaluator OrgPrefsPageAccess;
extern const Evaluator OrgListAccess;
extern const Evaluator OrgCreationAccess;
extern const Evaluator APIKeyListAccess;

}  // namespace lumeris::accesscontrol
