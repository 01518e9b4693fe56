#pragma once

#include "pkg/api/response/response.h"
#include "pkg/models/search_hit.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace metrics { class Catalogue; }
namespace routing { class RouteRegister; }
namespace search { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The search for dashboards and folders.
class SearchAPI {
 public:
  struct Services {
    metrics::Catalogue& Metrics;
    accesscontrol::AccessControl& AccessControl;
    search::Service& Search;
  };

  explicit SearchAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response Search(models::ReqContext& c) const;
  response::Response ListSortOptions(models::ReqContext& c) const;

  /// Returns the hits with what the caller may do with each.
  response::Response SearchHitsWithMetadata(const models::ReqContext& c, models::HitList hits) const;

  const Services services;
};

}  // namespace lumeris::api
