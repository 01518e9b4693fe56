/*
 * Names the services from which guardians get their answers, and the function that makes a factory
 * from them.
 */
#pragma once

#include <memory>

#include "pkg/services/guardian/guardian.h"

namespace lumeris::accesscontrol {
class AccessControl;
class PermissionsService;
}  // namespace lumeris::accesscontrol

namespace lumeris::dashboards {
class Store;
}

namespace lumeris::team {
class Service;
}

namespace lumeris::guardian {

/// What guardians ask. All of it outlives them.
struct Dependencies {
  // These are references, so copying the struct copies no service and keeps none of them alive.
  const setting::Cfg& Cfg;
  dashboards::Store& Dashboards;
  accesscontrol::AccessControl& AccessControl;
  accesscontrol::PermissionsService& FolderPermissions;
  accesscontrol::PermissionsService& DashboardPermissions;
  team::Service& Teams;
};

std::unique_ptr<Guardians> ProvideGuardians(const Dependencies& dependencies);

}  // namespace lumeris::guardian
