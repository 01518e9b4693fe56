#pragma once

#include "pkg/services/accesscontrol/accesscontrol.h"

namespace lumeris::routing {
class RouteRegister;
}

namespace lumeris::accesscontrol::api {

/// The route that tells the front end which actions its user holds.
void RegisterRoutes(routing::RouteRegister& routes, Service& service);

}  // namespace lumeris::accesscontrol::api
