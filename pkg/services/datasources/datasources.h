#pragma once

#include <vector>

#include "pkg/infra/httpclient/provider.h"
#include "pkg/services/datasources/models.h"

namespace lumeris::datasources {

/// The data sources of all organisations. Safe to use from any thread.
class DataSourceService {
 public:
  virtual ~DataSourceService() = default;

  /// By ascending id. Fails for an empty type.
  virtual Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                               const GetDataSourcesByTypeQuery& query) = 0;

  /// The transport of the data source's queries, with its time limits, TLS settings, credentials and headers.
  virtual Result<http::Sender> GetHTTPTransport(const Context& ctx, const DataSource& dataSource,
                                                const httpclient::Provider& provider,
                                                std::vector<httpclient::Middleware> moreMiddlewares) = 0;
};

}  // namespace lumeris::datasources
