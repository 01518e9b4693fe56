#pragma once

#include <vector>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/encryption/json_data.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace metrics { class Catalogue; }
namespace sqlstore { class DBSession; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::datasources::service {

/// The table "data_source". It joins a transaction that the context carries, and knows nothing of secrets.
class SqlStore {
 public:
  SqlStore(db::DB& db, const tasks::Clock& clock, metrics::Catalogue& metrics);

  Result<DataSource> GetDataSource(const Context& ctx, const GetDataSourceQuery& query) const;
  Result<std::vector<DataSource>> GetDataSources(const Context& ctx, const GetDataSourcesQuery& query) const;
  Result<std::vector<DataSource>> GetAllDataSources(const Context& ctx) const;
  Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                       const GetDataSourcesByTypeQuery& query) const;
  Result<DataSource> GetDefaultDataSource(const Context& ctx, int64_t orgID) const;

  /// Whether the data source is still as the record has it. With `awaitChanges`, waits for whoever is just changing it.
  Result<bool> IsUnchanged(const Context& ctx, const DataSource& record, bool awaitChanges) const;

  /// To be called before a default is saved, and before any row is locked: waits until others who save one in the
  /// organisation are done.
  Result<> LockDefault(const Context& ctx, int64_t orgID) const;

  Result<DataSource> AddDataSource(const Context& ctx, const AddDataSourceCommand& command,
                                   const encryption::SecureJsonData& encrypted) const;

  /// Reads a data source that is about to be changed, and keeps others from changing it until the transaction ends.
  Result<DataSource> GetForUpdate(const Context& ctx, int64_t orgID, int64_t id) const;

  /// `stored` is what `GetForUpdate` has returned in this transaction.
  Result<DataSource> UpdateDataSource(const Context& ctx, const DataSource& stored,
                                      const UpdateDataSourceCommand& command,
                                      const encryption::SecureJsonData& encrypted) const;

  Result<int64_t> DeleteDataSource(const Context& ctx, const DeleteDataSourceCommand& command) const;

 private:
  Result<DataSource> Find(sqlstore::DBSession& session, const GetDataSourceQuery& query) const;

  db::DB& db;
  const tasks::Clock& clock;
  metrics::Catalogue& metrics;
  const log::Logger logger = log::New("datasources");
};

}  // namespace lumeris::datasources::service
