#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "pkg/plugins/models.h"

/// Which of a plug-in's routes a request takes, and so which role it needs. A path therefore counts by where it leads,
/// not by how it is written.
namespace lumeris::pluginproxy {

inline constexpr errors::Named ErrRouteAccessDenied{"plugin proxy route access denied"};
inline constexpr errors::Named ErrRouteNotFound{"plugin route match not found"};

/// What is left of an escaped path after a route's path, still escaped, or nothing when it begins differently. Both are
/// compared decoded, with a run of "/" as one and none at the start.
std::optional<std::string_view> CutRoutePath(std::string_view escapedPath, std::string_view routePath);

/// The first route whose path a data source's request begins with, or null. `ErrRouteAccessDenied` for a role that it
/// doesn't admit, and for a path with a segment "." or "..".
Result<const plugins::Route*> FindRoute(std::span<const plugins::Route> routes, std::string_view method,
                                        std::string_view escapedPath, const roletype::RoleType& role);

struct AppRoute {
  const plugins::Route* Route = nullptr;
  std::string Captured;  ///< What its "*" has matched, decoded.
};

/// The first route that an app's request matches as the router would match it. `ErrRouteNotFound` without one,
/// `ErrRouteAccessDenied` for a role that it doesn't admit.
Result<AppRoute> FindAppRoute(std::span<const plugins::Route> routes, std::string_view method,
                              std::string_view escapedPath, const roletype::RoleType& role);

}  // namespace lumeris::pluginproxy
