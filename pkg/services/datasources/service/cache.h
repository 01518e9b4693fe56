#pragma once

#include <memory>

#include "pkg/services/datasources/datasources.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace localcache { class CacheService; }
namespace metrics { class Catalogue; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::datasources::service {

/// Keeps what it reads in `cache` for `cacheTTL`, whatever happens to the data source meanwhile.
std::unique_ptr<CacheService> ProvideCacheService(db::DB& db, localcache::CacheService& cache,
                                                  const tasks::Clock& clock, metrics::Catalogue& metrics,
                                                  Duration cacheTTL);

}  // namespace lumeris::datasources::service
