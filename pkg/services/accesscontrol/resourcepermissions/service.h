#pragma once

#include <memory>

#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/resourcepermissions/options.h"

namespace lumeris {
namespace routing {
class RouteRegister;
}
namespace sqlstore {
class Store;
}
namespace tasks {
class Clock;
}
namespace team {
class Service;
}
}  // namespace lumeris

namespace lumeris::resourcepermissions {

inline constexpr errors::Named ErrInvalidPermission{"invalid permission"};
inline constexpr errors::Named ErrInvalidAssignment{"invalid assignment"};

/// What the services of all kinds stand on.
struct Services {
  const setting::Cfg& Cfg;
  routing::RouteRegister& RouteRegister;
  accesscontrol::AccessControl& AccessControl;
  accesscontrol::Service& AccessService;
  sqlstore::Store& SQLStore;
  team::Service& Teams;
  const tasks::Clock& Clock;
};

/// The service of one kind of resource. Declares the fixed roles that let an Admin read and write the permissions on
/// all of that kind, and adds its routes under "/api/access-control".
Result<std::unique_ptr<accesscontrol::PermissionsService>> New(Options options, const Services& services);

}  // namespace lumeris::resourcepermissions
