#pragma once

#include "pkg/api/response/or_answer.h"
#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace metrics { class Catalogue; }
namespace org { class Service; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The organisations themselves: the caller's current one below /api/org, and any other below /api/orgs.
class OrgsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    metrics::Catalogue& Metrics;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    quota::Service& Quotas;
    user::Service& Users;
    org::Service& Orgs;
  };

  explicit OrgsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetCurrentOrg(models::ReqContext& c) const;
  response::Response GetOrgByID(models::ReqContext& c) const;
  response::Response GetOrgByName(models::ReqContext& c) const;
  response::Response SearchOrgs(models::ReqContext& c) const;
  response::Response CreateOrg(models::ReqContext& c) const;
  response::Response UpdateCurrentOrg(models::ReqContext& c) const;
  response::Response UpdateOrg(models::ReqContext& c) const;
  response::Response UpdateCurrentOrgAddress(models::ReqContext& c) const;
  response::Response UpdateOrgAddress(models::ReqContext& c) const;
  response::Response DeleteOrgByID(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
