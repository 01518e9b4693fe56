/*
 * Answers yes-or-no permission questions for a request without ending it. HasAccess and
 * HasGlobalAccess return closures that use the legacy fallback when access control is disabled and
 * otherwise evaluate the permissions. Errors in loading or evaluating are logged unless the client
 * has left, and do not reach the caller.
 */
#include "pkg/services/accesscontrol/checks.h"

#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/permissions.h"

namespace lumeris::accesscontrol {
namespace {

using models::ReqContext;

bool Passes(AccessControl& accessControl, const ReqContext& c, const user::SignedInUser& user,
            const Evaluator& evaluator) {
  const Result<bool> passed = accessControl.Evaluate(c.Ctx(), user, evaluator);
  if (!passed.Ok() && !c.HasClientLeft(passed.Err())) {
    c.Logger.Error("Error from access control system", "error", passed.Err());
  }
  return passed.Or(false);
}

// After a failed load the empty set holds no action, so an evaluator that needs one refuses.
user::PermissionSet PermissionsOrNone(Service& service, const ReqContext& c, const user::SignedInUser& user) {
  const Result<user::PermissionSet> loaded = service.GetUserPermissions(c.Ctx(), user);
  if (!loaded && !c.HasClientLeft(loaded.Err())) {
    c.Logger.Error("failed fetching permissions for user", "userID", user.UserID, "error", loaded.Err());
  }
  return loaded.Or({});
}

}  // namespace

bool FallbackSignedIn(const ReqContext& c) {
  return c.IsSignedIn;
}

bool FallbackServerAdmin(const ReqContext& c) {
  return c.IsZephrinAdmin;
}

bool FallbackOrgViewer(const ReqContext& c) {
  return c.OrgRole.IsValid();
}

bool FallbackOrgAdmin(const ReqContext& c) {
  return c.OrgRole == roletype::RoleAdmin;
}

bool FallbackOrgAdminOrEditor(const ReqContext& c) {
  return c.HasUserRole(roletype::RoleEditor);
}

// The role is copied into the closure, which may outlive the argument.
LegacyCheck ReqHasRole(const roletype::RoleType& role) {
  return [role](const ReqContext& c) { return c.HasRole(role); };
}

AccessCheck HasAccess(AccessControl& accessControl, const ReqContext& c) {
  return [&accessControl, &c](const LegacyCheck& fallback, const Evaluator& evaluator) {
    return accessControl.IsDisabled() ? fallback(c) : Passes(accessControl, c, c.User(), evaluator);
  };
}

AccessCheck HasGlobalAccess(AccessControl& accessControl, Service& service, ReqContext& c) {
  return [&accessControl, &service, &c](const LegacyCheck& fallback, const Evaluator& evaluator) {
    if (accessControl.IsDisabled()) {
      return fallback(c);
    }
    user::SignedInUser user = InGlobalOrg(c.User());
    // The result is stored in the request even when loading failed, so a second global check
    // neither loads again nor logs the failed load again.
    if (!c.Permissions.contains(GlobalOrgID)) {
      c.Permissions[GlobalOrgID] = PermissionsOrNone(service, c, user);
      // The user value was made before the load and needs the new entry too, or this first check
      // would be evaluated without it.
      user.Permissions = c.Permissions;
    }
    return Passes(accessControl, c, user, evaluator);
  };
}

}  // namespace lumeris::accesscontrol
