#pragma once

#include "base/tasks/clock.h"
#include "pkg/web/handler.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}

namespace lumeris::metrics {
class Catalogue;
}

namespace lumeris::prom {
class Registry;
}

namespace lumeris::middleware {

/// Counts the requests in flight, and each finished one by its route, status and duration. Adds its own two metrics
/// to the registry, so make it once. The arguments must outlive it.
web::Middleware RequestMetrics(const featuremgmt::FeatureToggles& features, prom::Registry& registry,
                               metrics::Catalogue& catalogue, const tasks::Clock& clock = tasks::Clock::System());

}  // namespace lumeris::middleware
