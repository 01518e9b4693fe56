#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace apikey { class Service; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The plain API keys of the current organisation. The tokens of service accounts have routes of their own.
class APIKeyAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    quota::Service& Quotas;
    apikey::Service& APIKeys;
  };

  explicit APIKeyAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetAPIKeys(models::ReqContext& c) const;
  response::Response AddAPIKey(models::ReqContext& c) const;
  response::Response DeleteAPIKey(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
