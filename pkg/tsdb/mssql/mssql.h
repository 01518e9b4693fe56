#pragma once

#include "pkg/tsdb/sqleng/handlers.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::mssql {

/// The back end "mssql". Its driver must be registered: `pellow::RegisterDrivers`.
class Service final : public backend::QueryDataHandler {
 public:
  Service(const setting::Cfg& cfg, bus::Bus& bus, tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

 private:
  Result<std::shared_ptr<sqleng::DataSourceHandler>> NewInstance(
      const Context& ctx, const backend::DataSourceInstanceSettings& settings) const;

  const int64_t rowLimit;
  const log::Logger logger;
  sqleng::DataSourceHandlers handlers;
};

/// The text that leads the driver to the data source, with its password.
Result<std::string> GenerateConnectionString(const sqleng::DataSourceInfo& info, const log::Logger& logger);

}  // namespace lumeris::mssql
