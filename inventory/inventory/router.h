#pragma once

#include "inventory/inventory/registry.h"
#include "suite/restserver/router.h"

namespace lumeris::inventory {

/// The inventory's REST API. The internal half, for the suite's own services, takes the caller's access token from
/// "Authorization", and the public half from "X-Access-Token". Each request that has a route is logged. The arguments
/// must outlive the router.
restserver::Router NewRouter(const Registry& registry, const linelog::LineWriter& log);

}  // namespace lumeris::inventory
