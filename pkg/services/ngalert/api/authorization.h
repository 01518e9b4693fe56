#pragma once

#include <functional>

#include "pkg/services/accesscontrol/checks.h"

namespace lumeris::ngalert::models {
struct AlertRule;
struct RulesGroup;
}  // namespace lumeris::ngalert::models
namespace lumeris::ngalert::store {
struct GroupDelta;
}

// What a route's guard can't decide, because it depends on the rules.
namespace lumeris::ngalert::api {

/// Whether the caller has a permission.
using PermissionCheck = std::function<bool(const accesscontrol::Evaluator& evaluator)>;

/// Use the check only while the request lasts. Where access control is switched off, `fallback` decides alone.
PermissionCheck CheckFor(const lumeris::models::ReqContext& c, accesscontrol::AccessControl& accessControl,
                         accesscontrol::LegacyCheck fallback);

/// Whether the caller may query all data sources that the rule uses. Who may not doesn't see the rule's alerts either.
bool AuthorizeDatasourceAccessForRule(const models::AlertRule& rule, const PermissionCheck& check);

/// Whether the caller may query all data sources that these rules use. Nobody sees half a group.
bool AuthorizeDatasourceAccess(const models::RulesGroup& rules, const PermissionCheck& check);

/// Whether the caller may make all of these changes; else `ErrUserNotAuthorized` with what is missing.
Result<> AuthorizeRuleChanges(const store::GroupDelta& change, const PermissionCheck& check);

}  // namespace lumeris::ngalert::api
