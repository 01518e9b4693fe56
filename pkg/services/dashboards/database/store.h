/*
 * Lists what the dashboard store works with and declares the function that builds it, which
 * returns the abstract `Store`.
 */
#pragma once

#include <memory>

#include "pkg/services/dashboards/store.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::metrics {
class Catalogue;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tag {
class Service;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::dashboards::database {

// Holds references only, so what they refer to must outlive the store built from it.
struct Dependencies {
  db::DB& DB;
  const setting::Cfg& Cfg;
  const featuremgmt::FeatureToggles& Features;
  tag::Service& Tags;
  const tasks::Clock& Clock;
  metrics::Catalogue& Metrics;
};

std::unique_ptr<Store> ProvideDashboardStore(const Dependencies& dependencies);

}  // namespace lumeris::dashboards::database
