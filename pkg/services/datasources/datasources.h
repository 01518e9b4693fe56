#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/infra/httpclient/provider.h"
#include "pkg/services/datasources/models.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::datasources {

/// The data sources of all organisations. Safe to use from any thread.
class DataSourceService {
 public:
  virtual ~DataSourceService() = default;

  /// `DataSourceNotFoundError`, or `DataSourceIdentifierMissingError`.
  virtual Result<DataSource> GetDataSource(const Context& ctx, const GetDataSourceQuery& query) = 0;

  /// Of one organisation, by name.
  virtual Result<std::vector<DataSource>> GetDataSources(const Context& ctx, const GetDataSourcesQuery& query) = 0;

  /// Of all organisations, by name.
  virtual Result<std::vector<DataSource>> GetAllDataSources(const Context& ctx) = 0;

  /// By ascending id. Fails for an empty type.
  virtual Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                               const GetDataSourcesByTypeQuery& query) = 0;

  virtual Result<DataSource> GetDefaultDataSource(const Context& ctx, int64_t orgID) = 0;

  /// `DataSourceNameExistsError` or `DataSourceUidExistsError` when one is taken. Publishes `DataSourceCreated`.
  virtual Result<DataSource> AddDataSource(const Context& ctx, const AddDataSourceCommand& command) = 0;

  /// Also writes the secure settings into the secrets store, and empties `Password` and `BasicAuthPassword`. To a new
  /// uid the data source takes along what is granted on it, its correlations and its query history.
  /// `DataSourceOldVersionError` when somebody else has changed it since; else `DataSourceNameExistsError` or
  /// `DataSourceUidExistsError` when one is taken.
  virtual Result<DataSource> UpdateDataSource(const Context& ctx, const UpdateDataSourceCommand& command) = 0;

  /// Returns how many were deleted: 0 or 1. Publishes `DataSourceDeleted`.
  virtual Result<int64_t> DeleteDataSource(const Context& ctx, const DeleteDataSourceCommand& command) = 0;

  /// The secure settings in the clear: from the secrets store if it has them, else from the data source's own column.
  /// They belong to the very state that the record has: who holds an outdated one never gets newer secrets for its
  /// address, but the old ones, or `DataSourceChangedError` where those are lost.
  virtual Result<std::map<std::string, std::string>> DecryptedValues(const Context& ctx,
                                                                     const DataSource& dataSource) = 0;

  /// One secure setting in the clear; nothing when there is no such setting.
  virtual Result<std::optional<std::string>> DecryptedValue(const Context& ctx, const DataSource& dataSource,
                                                            std::string_view key) = 0;

  // "" when there is none.

  virtual Result<std::string> DecryptedBasicAuthPassword(const Context& ctx, const DataSource& dataSource) = 0;
  virtual Result<std::string> DecryptedPassword(const Context& ctx, const DataSource& dataSource) = 0;

  /// The transport of the data source's queries, with its time limits, TLS settings, credentials and headers. Made
  /// once for each change of the data source, whatever the other arguments of later calls.
  virtual Result<http::Sender> GetHTTPTransport(const Context& ctx, const DataSource& dataSource,
                                                const httpclient::Provider& provider,
                                                std::vector<httpclient::Middleware> moreMiddlewares) = 0;
};

using DataSourcePtr = std::shared_ptr<const DataSource>;

/// Data sources of the user's current organisation, which may be 5 seconds old. Fails like `GetDataSource`. Safe to use
/// from any thread.
class CacheService {
 public:
  virtual ~CacheService() = default;

  virtual Result<DataSourcePtr> GetDatasource(const Context& ctx, int64_t id, const user::SignedInUser& user,
                                              bool skipCache) = 0;
  virtual Result<DataSourcePtr> GetDatasourceByUID(const Context& ctx, std::string_view uid,
                                                   const user::SignedInUser& user, bool skipCache) = 0;
};

}  // namespace lumeris::datasources
