#pragma once

#include <string_view>

/// The scopes of single accounts, for the "users:" actions of pkg/services/accesscontrol/actions.h.
namespace lumeris::user {

inline constexpr std::string_view ScopeIDPrefix = "global.users:id:";
inline constexpr std::string_view ByURLParamScope = R"(global.users:id:{{ index .URLParams ":id" }})";

}  // namespace lumeris::user
