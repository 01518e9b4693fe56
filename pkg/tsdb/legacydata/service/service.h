#pragma once

#include "pkg/tsdb/legacydata/request_handler.h"

// clang-format off
namespace lumeris {
namespace backend { class QueryDataHandler; struct QueryDataRequest; }
namespace datasources { class DataSourceService; }
namespace oauthtoken { class OAuthTokenService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::legacydata::service {

/// Sends all sub-queries to the data source's plug-in, in one request.
class Service final : public RequestHandler {
 public:
  struct Services {
    backend::QueryDataHandler& Plugins;  ///< The client of all plug-ins.
    const oauthtoken::OAuthTokenService& OAuthTokens;
    datasources::DataSourceService& DataSources;
  };

  explicit Service(const Services& services) : services(services) {}

  Result<DataResponse> HandleRequest(const Context& ctx, const datasources::DataSource& dataSource,
                                     const DataQuery& query) override;

 private:
  Result<backend::QueryDataRequest> GenerateRequest(const Context& ctx, const datasources::DataSource& dataSource,
                                                    const DataQuery& query) const;

  const Services services;
};

}  // namespace lumeris::legacydata::service
