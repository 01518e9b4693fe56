#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace provisioning { class Reloading; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The routes by which changed provisioning files take effect without a restart.
class AdminProvisioningAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    provisioning::Reloading& Provisioning;
  };

  explicit AdminProvisioningAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response AdminProvisioningReloadDashboards(models::ReqContext& c) const;
  response::Response AdminProvisioningReloadDatasources(models::ReqContext& c) const;
  response::Response AdminProvisioningReloadPlugins(models::ReqContext& c) const;
  response::Response AdminProvisioningReloadNotifications(models::ReqContext& c) const;
  response::Response AdminProvisioningReloadAlerting(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
