#pragma once

#include <memory>

#include "pkg/services/export/export.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; }
namespace db { class DB; }
namespace featuremgmt { class FeatureToggles; }
namespace live { class Publisher; }
namespace org { class Service; }
namespace playlist { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::exporting {

struct Dependencies {
  db::DB& DB;
  const featuremgmt::FeatureToggles& Toggles;
  live::Publisher& Live;
  const setting::Cfg& Cfg;
  playlist::Service& Playlists;
  org::Service& Orgs;
  datasources::DataSourceService& DataSources;
  tasks::Clock& Clock;
};

/// One that refuses everything while the feature is off. Destroying the service stops its job.
std::unique_ptr<ExportService> ProvideService(const Dependencies& services);

}  // namespace lumeris::exporting
