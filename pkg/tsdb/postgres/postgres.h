#pragma once

#include "pkg/tsdb/postgres/tls_manager.h"
#include "pkg/tsdb/sqleng/handlers.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::postgres {

/// The back end "postgres".
class Service final : public backend::QueryDataHandler {
 public:
  Service(const setting::Cfg& cfg, bus::Bus& bus, tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  /// The text that leads libpq to the data source, with its password.
  Result<std::string> GenerateConnectionString(const sqleng::DataSourceInfo& info);

 private:
  Result<std::shared_ptr<sqleng::DataSourceHandler>> NewInstance(const Context& ctx,
                                                                 const backend::DataSourceInstanceSettings& settings);

  const int64_t rowLimit;
  const log::Logger logger;
  TLSManager tlsManager;
  sqleng::DataSourceHandlers handlers;
};

}  // namespace lumeris::postgres
