#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/registry/registry.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::user {
class PermissionSet;
struct SignedInUser;
}  // namespace lumeris::user

/// Who may do what. A permission is an action (actions.h) on a scope (scope.h), and comes from a role (role.h). Routes
/// ask about permissions through guards (middleware.h), handlers through checks.h, and queries through filter.h.
namespace lumeris::accesscontrol {

class Evaluator;
struct RoleRegistration;

/// Whether access control is switched off, so that the roles in the organisations decide alone.
bool IsDisabled(const setting::Cfg& cfg);

/// Finds the scopes under which a permission for a resource may be held: for "dashboards:id:12" the scope with its uid
/// and that of its folder. Called from many tasks at once; its results are kept for 30 seconds.
using ScopeAttributeResolver =
    std::function<Result<std::vector<std::string>>(const Context&, int64_t orgID, const std::string& scope)>;

/// Answers questions about a user's permissions. Safe to use from any thread.
class AccessControl {
 public:
  virtual ~AccessControl() = default;

  /// Goes by what is loaded into `user` for the current organisation. Only when that does not pass are the scopes
  /// resolved for a second try, which needs a resolver for each of them. Fails when one of those does.
  virtual Result<bool> Evaluate(const Context& ctx, const user::SignedInUser& user, const Evaluator& evaluator) = 0;

  /// `Evaluate` for a question that decides whether a request is refused. Permissions that come from memory may lack
  /// what another server has just granted, so before they refuse, they are read anew, into `user` too.
  virtual Result<bool> EvaluateAnew(const Context& ctx, user::SignedInUser& user, const Evaluator& evaluator) = 0;

  virtual bool IsDisabled() const = 0;

  /// For the scopes with a prefix such as "folders:name:", in place of an earlier one. Only while the services are
  /// built.
  virtual void RegisterScopeAttributeResolver(std::string prefix, ScopeAttributeResolver resolver) = 0;
};

struct Options {
  bool ReloadCache = false;
  /// For a user whose permissions have just refused something: takes them from memory only if they were read after he
  /// got his. Simultaneous calls for the same user share a reading.
  bool OthersThanHeld = false;
};

/// Knows which permissions a user has. Safe to use from any thread.
class Service : public registry::ProvidesUsageStats {
 public:
  /// The permissions of the user's basic roles, and of the stored roles of the user, the user's teams and basic roles,
  /// in the current organisation. They may be 10 seconds old.
  virtual Result<user::PermissionSet> GetUserPermissions(const Context& ctx, const user::SignedInUser& user,
                                                         Options options = {}) = 0;

  /// Lets the user's next request see what has just been granted.
  virtual void ClearUserPermissionCache(const user::SignedInUser& user) = 0;

  /// Only while the services are built. Stops at the first registration that is not valid; does nothing when access
  /// control is disabled.
  virtual Result<> DeclareFixedRoles(std::vector<RoleRegistration> registrations) = 0;

  virtual bool IsDisabled() const = 0;
};

}  // namespace lumeris::accesscontrol
