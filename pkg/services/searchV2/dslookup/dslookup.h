#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"

namespace lumeris::db {
class DB;
}

/// Finds the data sources to which dashboards refer, in any of the ways in which they do.
namespace lumeris::dslookup {

struct DataSourceRef {
  std::string UID;  ///< In a dashboard also a variable, or a mark such as "-- Mixed --".
  std::string Type;

  bool operator==(const DataSourceRef&) const = default;
};
RECORD(DataSourceRef);

/// A row of the table "data_source".
struct DatasourceQueryResult {
  std::string UID;
  std::string Type;
  std::string Name;
  bool IsDefault = false;
};
RECORD(DatasourceQueryResult);

/// The data sources of one organisation at one moment. It never changes, so any number of tasks may share it.
class DatasourceLookup {
 public:
  /// Of several defaults the last one holds. Without any, the console's own data source is the default.
  explicit DatasourceLookup(const std::vector<DatasourceQueryResult>& rows);

  /// By its uid, else by its name; the type isn't looked at. Without a reference or a uid, the default. Null when there
  /// is none such.
  const DataSourceRef* ByRef(const std::optional<DataSourceRef>& reference) const;

  /// In the order of the rows.
  const std::vector<DataSourceRef>& ByType(std::string_view type) const;

 private:
  std::map<std::string, DataSourceRef, std::less<>> byName;
  std::map<std::string, DataSourceRef, std::less<>> byUID;
  std::map<std::string, std::vector<DataSourceRef>, std::less<>> byType;
  DataSourceRef defaultDS;
};

Result<DatasourceLookup> LoadDatasourceLookup(const Context& ctx, int64_t orgID, db::DB& db);

}  // namespace lumeris::dslookup
