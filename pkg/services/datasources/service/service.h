#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

#include "base/http/client.h"
#include "base/tasks/mutex.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/service/store.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace featuremgmt { class FeatureToggles; }
namespace localcache { class CacheService; }
namespace secrets { class Service; }
namespace secrets::kvstore { class SecretsKVStore; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::datasources::service {

struct Dependencies {
  db::DB& DB;
  secrets::Service& Secrets;
  secrets::kvstore::SecretsKVStore& SecretsStore;
  const setting::Cfg& Cfg;
  const featuremgmt::FeatureToggles& Features;
  accesscontrol::AccessControl& AccessControl;
  accesscontrol::DatasourcePermissionsService& Permissions;
  const tasks::Clock& Clock;
  metrics::Catalogue& Metrics;
  localcache::CacheService& Cache;
};

/// Keeps the secure settings of a data source as one entry of the secrets store, under its organisation and name, and
/// unless "disableSecretsCompatibility" is on also in the column secure_json_data. While the database is away, those
/// that were read last are handed out, unless they lie in a secrets plug-in.
class Service final : public DataSourceService {
 public:
  using SecureSettings = std::map<std::string, std::string>;

  explicit Service(const Dependencies& dependencies);

  Result<DataSource> GetDataSource(const Context& ctx, const GetDataSourceQuery& query) override;
  Result<std::vector<DataSource>> GetDataSources(const Context& ctx, const GetDataSourcesQuery& query) override;
  Result<std::vector<DataSource>> GetAllDataSources(const Context& ctx) override;
  Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                       const GetDataSourcesByTypeQuery& query) override;
  Result<DataSource> GetDefaultDataSource(const Context& ctx, int64_t orgID) override;
  Result<DataSource> AddDataSource(const Context& ctx, const AddDataSourceCommand& command) override;
  Result<DataSource> UpdateDataSource(const Context& ctx, const UpdateDataSourceCommand& command) override;
  Result<int64_t> DeleteDataSource(const Context& ctx, const DeleteDataSourceCommand& command) override;

  Result<SecureSettings> DecryptedValues(const Context& ctx, const DataSource& dataSource) override;
  Result<std::optional<std::string>> DecryptedValue(const Context& ctx, const DataSource& dataSource,
                                                    std::string_view key) override;
  Result<std::string> DecryptedBasicAuthPassword(const Context& ctx, const DataSource& dataSource) override;
  Result<std::string> DecryptedPassword(const Context& ctx, const DataSource& dataSource) override;

  Result<http::Sender> GetHTTPTransport(const Context& ctx, const DataSource& dataSource,
                                        const httpclient::Provider& provider,
                                        std::vector<httpclient::Middleware> moreMiddlewares) override;

  /// A client over the data source's transport, with its time limit for whole requests.
  Result<http::Client> GetHTTPClient(const Context& ctx, const DataSource& dataSource,
                                     const httpclient::Provider& provider);

  Result<net::TLSConfig> GetTLSConfig(const Context& ctx, const DataSource& dataSource,
                                      const httpclient::Provider& provider);

 private:
  /// The secure settings of one state of a data source.
  struct KnownSecrets {
    Instant ReadAt;
    SecureSettings Values;
  };

  /// The transport of one data source. Who makes it may have to wait for the secrets, and holds the lock meanwhile.
  struct CachedRoundTripper {
    tasks::Mutex Mutex;
    Time Updated;
    http::Sender RoundTripper;
  };

  /// What lies under the record's name at this moment, whatever state of the data source that belongs to.
  Result<SecureSettings> ReadSecrets(const Context& ctx, const DataSource& dataSource) const;
  Result<encryption::SecureJsonData> EncryptForColumn(const Context& ctx, const SecureSettings& values) const;
  Result<> StoreSecrets(const Context& ctx, int64_t orgID, std::string_view name, const SecureSettings& values) const;
  Result<> StoreSecretsOfNewName(const Context& ctx, int64_t orgID, std::string_view name,
                                 const SecureSettings& values) const;
  /// From the name under which they were stored to the present one.
  Result<> MoveSecrets(const Context& ctx, const DataSource& stored, const std::string& name,
                       const SecureSettings& values) const;
  CachedRoundTripper& TransportOf(int64_t id);
  Result<httpclient::Options> HTTPClientOptions(const Context& ctx, const DataSource& dataSource);

  const Dependencies dependencies;
  const SqlStore store;
  /// Without the cache in front, which knows nothing of records.
  secrets::kvstore::SecretsKVStore& uncachedSecrets;
  const bool secretsLieInPlugin;
  const log::Logger logger = log::New("datasources");
  /// When the database last failed to confirm secure settings that are known.
  std::atomic<Instant> failedAt = Instant::min();
  std::mutex transportsMutex;
  std::map<int64_t, CachedRoundTripper> transports;
};

/// Registers the resolvers of scopes that name a data source by its id or name.
std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::datasources::service
