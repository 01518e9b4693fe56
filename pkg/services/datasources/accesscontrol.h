#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/scope.h"

/// The actions and scopes of permissions on data sources.
namespace lumeris::datasources {

inline constexpr accesscontrol::ScopeProvider Scopes{"datasources"};

inline constexpr std::string_view ActionCreate = "datasources:create";
inline constexpr std::string_view ActionDelete = "datasources:delete";
inline constexpr std::string_view ActionExplore = "datasources:explore";
inline constexpr std::string_view ActionQuery = "datasources:query";
inline constexpr std::string_view ActionRead = "datasources:read";
inline constexpr std::string_view ActionWrite = "datasources:write";
inline constexpr std::string_view ActionIDRead = "datasources.id:read";

/// Who may open the page of all data sources. Not for use before `main`.
inline const accesscontrol::Evaluator ConfigurationPageAccess =
    accesscontrol::EvalAll(ActionRead, accesscontrol::EvalAny(ActionCreate, ActionDelete, ActionWrite));

}  // namespace lumeris::datasources
