#pragma once

#include "base/tasks/once.h"
#include "pkg/infra/log/log.h"
#include "pkg/web/context.h"

namespace lumeris::localcache {
class CacheService;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::api {

/// The probes. Each handler is a global middleware that answers its own path and lets everything else pass.
class HealthAPI {
 public:
  HealthAPI(const setting::Cfg& cfg, localcache::CacheService& cache, sqlstore::Store& store);

  /// /healthz: the process is alive.
  void HealthzHandler(web::Context& context) const;

  /// /api/health: the database answers, or 503. It is asked at most once in five seconds.
  void APIHealthHandler(web::Context& context) const;

 private:
  bool DatabaseHealthy(const Context& ctx) const;

  localcache::CacheService& cache;
  sqlstore::Store& store;
  const log::Logger logger = log::New("http.server");
  const std::string healthyReport;
  const std::string failingReport;
  mutable tasks::SingleFlight<bool> probe;
};

}  // namespace lumeris::api
