#pragma once

#include <string_view>

#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/scope.h"

/// The actions and scopes of permissions on plug-ins.
namespace lumeris::plugins {

inline constexpr accesscontrol::ScopeProvider Scopes{"plugins"};

inline constexpr std::string_view ActionInstall = "plugins:install";
inline constexpr std::string_view ActionWrite = "plugins:write";
inline constexpr std::string_view ActionAppAccess = "plugins.app:access";

/// Who may open the page of plug-in administration. Not for use before `main`.
inline const accesscontrol::Evaluator AdminAccessEvaluator = accesscontrol::EvalAny(ActionWrite, ActionInstall);

}  // namespace lumeris::plugins
