#pragma once

#include <functional>

#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::roletype {
struct RoleType;
}

/// For handlers that ask about the caller's permissions without refusing the request:
///
///   const AccessCheck hasAccess = HasAccess(accessControl, c);
///   if (hasAccess(FallbackOrgAdmin, ActionOrgUsersRead)) ...
namespace lumeris::accesscontrol {

/// Decides in place of an evaluator when access control is disabled.
using LegacyCheck = std::function<bool(const models::ReqContext&)>;

bool FallbackSignedIn(const models::ReqContext& c);
bool FallbackServerAdmin(const models::ReqContext& c);

/// These go by the role in the organisation alone: at least Viewer, Admin, at least Editor.
bool FallbackOrgViewer(const models::ReqContext& c);
bool FallbackOrgAdmin(const models::ReqContext& c);
bool FallbackOrgAdminOrEditor(const models::ReqContext& c);

/// At least this role, or a server administrator.
LegacyCheck ReqHasRole(const roletype::RoleType& role);

/// Of use while its request lasts. A failure is logged, and is a "no".
using AccessCheck = std::function<bool(const LegacyCheck& fallback, const Evaluator& evaluator)>;

/// In the caller's current organisation.
AccessCheck HasAccess(AccessControl& accessControl, const models::ReqContext& c);

/// By the permissions that are bound to no organisation. The first check loads them into `c`.
AccessCheck HasGlobalAccess(AccessControl& accessControl, Service& service, models::ReqContext& c);

}  // namespace lumeris::accesscontrol
