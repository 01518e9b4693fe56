#pragma once

#include <vector>

#include "pkg/infra/httpclient/provider.h"
#include "pkg/services/datasources/models.h"

namespace lumeris::datasources {

/// The data sources of all organisations. Safe to use from any thread.
class DataSourceService {
 public:
  virtual ~DataSourceService() = default;

  /// Of all organisations, by name.
  virtual Result<std::vector<DataSource>> GetAllDataSources(const Context& ctx) = 0;

  /// The secure settings in the clear: from the secrets store if it has them, else from the data source's own column.
  virtual Result<std::map<std::string, std::string>> DecryptedValues(const Context& ctx,
                                                                     const DataSource& dataSource) = 0;

  /// Also writes the secure settings into the secrets store, and empties `Password` and `BasicAuthPassword`.
  virtual Result<DataSource> UpdateDataSource(const Context& ctx, const UpdateDataSourceCommand& command) = 0;

  /// By ascending id. Fails for an empty type.
  virtual Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                               const GetDataSourcesByTypeQuery& query) = 0;

  /// The transport of the data source's queries, with its time limits, TLS settings, credentials and headers.
  virtual Result<http::Sender> GetHTTPTransport(const Context& ctx, const DataSource& dataSource,
                                                const httpclient::Provider& provider,
                                                std::vector<httpclient::Middleware> moreMiddlewares) = 0;
};

}  // namespace lumeris::datasources
