#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace routing { class RouteRegister; }
namespace setting { class Provider; }
namespace sqlstore { class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// What the server's administrators see of the whole installation.
class AdminAPI {
 public:
  struct Services {
    accesscontrol::AccessControl& AccessControl;
    const setting::Provider& Settings;
    sqlstore::Store& Store;
  };

  explicit AdminAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response AdminGetSettings(models::ReqContext& c) const;
  response::Response AdminGetStats(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
