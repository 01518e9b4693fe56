/*
 * Declares the HTTP front of the correlations service. RegisterRoutes ties the private handlers to
 * their paths, and they share nothing but the references in Services, so no state passes from one
 * request to the next.
 */
#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace correlations { class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The links between the data sources of the caller's organisation.
class CorrelationsAPI {
 public:
  struct Services {
    // Both members are references, so the services must outlive this object.
    accesscontrol::AccessControl& AccessControl;
    correlations::Service& Correlations;
  };

  explicit CorrelationsAPI(const Services& services) : services(services) {}

  // Routes are registered with this object's address, so it must stay alive and in place for as
  // long as they are served.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetCorrelationsHandler(models::ReqContext& c) const;
  response::Response GetCorrelationsBySourceUIDHandler(models::ReqContext& c) const;
  response::Response CreateHandler(models::ReqContext& c) const;
  response::Response GetCorrelationHandler(models::ReqContext& c) const;
  response::Response DeleteHandler(models::ReqContext& c) const;
  response::Response UpdateHandler(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
