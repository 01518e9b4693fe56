#pragma once

#include <optional>
#include <string_view>

#include "pkg/web/handler.h"

namespace lumeris::middleware {

/// Stands first in a route's chain, and names the request for metrics, traces and logs. A request that has a name
/// already keeps it.
web::Handler ProvideRouteOperationName(std::string_view name);

/// The name that the route gave the request, or else the one of a well-known path that no route serves. The route
/// runs last, so middleware asks after the rest of the chain.
std::optional<std::string_view> RouteOperationName(const http::Request& request);

}  // namespace lumeris::middleware
