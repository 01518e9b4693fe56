#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace models { class ReqContext; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::searchV2 {

class StandardSearchService;

/// POST /api/search-v2/, which answers a `DashboardQuery` in the caller's organisation with data frames.
class SearchHTTPService {
 public:
  struct Services {
    StandardSearchService& Search;
  };

  explicit SearchHTTPService(const Services& services) : services(services) {}

  /// None while the search is switched off.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response DoQuery(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::searchV2
