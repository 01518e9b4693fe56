#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/scope.h"

/// The actions and scopes of permissions on service accounts.
namespace lumeris::serviceaccounts {

inline constexpr accesscontrol::ScopeProvider Scopes{"serviceaccounts"};

inline constexpr std::string_view ActionCreate = "serviceaccounts:create";
inline constexpr std::string_view ActionDelete = "serviceaccounts:delete";
inline constexpr std::string_view ActionRead = "serviceaccounts:read";
inline constexpr std::string_view ActionWrite = "serviceaccounts:write";
inline constexpr std::string_view ActionPermissionsRead = "serviceaccounts.permissions:read";
inline constexpr std::string_view ActionPermissionsWrite = "serviceaccounts.permissions:write";

}  // namespace lumeris::serviceaccounts
