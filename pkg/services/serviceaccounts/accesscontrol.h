#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/scope.h"

/// The actions and scopes of permissions on service accounts.
namespace lumeris::serviceaccounts {

inline constexpr accesscontrol::ScopeProvider Scopes{"serviceaccounts"};
inline constexpr std::string_view ScopeIDPrefix = "serviceaccounts:id:";
inline constexpr std::string_view ByURLParamScope = R"(serviceaccounts:id:{{ index .URLParams ":serviceAccountId" }})";

inline constexpr std::string_view ActionCreate = "serviceaccounts:create";
inline constexpr std::string_view ActionDelete = "serviceaccounts:delete";
inline constexpr std::string_view ActionRead = "serviceaccounts:read";
inline constexpr std::string_view ActionWrite = "serviceaccounts:write";
inline constexpr std::string_view ActionPermissionsRead = "serviceaccounts.permissions:read";
inline constexpr std::string_view ActionPermissionsWrite = "serviceaccounts.permissions:write";

/// Who may open the page of service accounts. Not for use before `main`.
inline const accesscontrol::Evaluator PageAccess = accesscontrol::EvalAny(ActionRead, ActionCreate);

}  // namespace lumeris::serviceaccounts
