#pragma once

#include "pkg/tsdb/sqleng/handlers.h"

namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::setting {
struct Cfg;
}

/// The back end "mysql", for MySQL and MariaDB.
namespace lumeris::mysql {

class Service final : public backend::QueryDataHandler {
 public:
  /// `clients` reads the TLS settings of data sources, which are the same as for HTTP.
  Service(const setting::Cfg& cfg, const httpclient::Provider& clients, bus::Bus& bus, tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

 private:
  Result<std::shared_ptr<sqleng::DataSourceHandler>> NewInstance(
      const Context& ctx, const backend::DataSourceInstanceSettings& settings) const;
  /// Registers the settings with the driver, and returns the name that they got; empty for a connection without TLS.
  Result<std::string> RegisterTLS(const backend::DataSourceInstanceSettings& settings) const;

  const int64_t rowLimit;
  const httpclient::Provider& clients;
  const log::Logger logger;
  sqleng::DataSourceHandlers handlers;
};

/// The driver's connection text. `tls` is the name of registered settings, or empty.
std::string ConnectionString(const sqleng::DataSourceInfo& info, std::string_view password, std::string_view tls);

}  // namespace lumeris::mysql
