#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace queryhistory { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::queryhistory::api {

/// The routes under /api/query-history, on the caller's own entries. There are none while [query_history] is off.
class QueryHistoryAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    queryhistory::Service& QueryHistory;
  };

  explicit QueryHistoryAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response Create(models::ReqContext& c) const;
  response::Response Search(models::ReqContext& c) const;
  response::Response Delete(models::ReqContext& c) const;
  response::Response PatchComment(models::ReqContext& c) const;
  response::Response Star(models::ReqContext& c) const;
  response::Response Unstar(models::ReqContext& c) const;
  response::Response Migrate(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::queryhistory::api
