/*
 * Indexes the data sources of one organisation by uid, name and type, and resolves references
 * against these maps. LoadDatasourceLookup queries the rows and hands them to the constructor,
 * which fills the maps once; ByRef and ByType then only read. What ByRef returns points into the
 * lookup, so the lookup must outlive it.
 */
#include "pkg/services/searchV2/dslookup/dslookup.h"

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::dslookup {
namespace {

const DataSourceRef ConsoleSource{.UID = "zephrin", .Type = "datasource"};

const DataSourceRef* Find(const std::map<std::string, DataSourceRef, std::less<>>& references, std::string_view key) {
  const auto found = references.find(key);
  return found == references.end() ? nullptr : &found->second;
}

}  // namespace

DESCRIBE(DataSourceRef, FIELD(UID, .json = "uid,omitempty"), FIELD(Type, .json = "type,omitempty"));
DESCRIBE(DatasourceQueryResult, FIELD(UID, .orm = "uid"), FIELD(Type), FIELD(Name), FIELD(IsDefault));

DatasourceLookup::DatasourceLookup(const std::vector<DatasourceQueryResult>& rows) : defaultDS(ConsoleSource) {
  for (const DatasourceQueryResult& row : rows) {
    const DataSourceRef reference{.UID = row.UID, .Type = row.Type};
    byUID[row.UID] = reference;
    byName[row.Name] = reference;
    byType[row.Type].push_back(reference);
    if (row.IsDefault) {
      defaultDS = reference;
    }
  }
  // try_emplace leaves a row of the table in place if it already uses this uid, or one of the
  // names below.
  byUID.try_emplace(ConsoleSource.UID, ConsoleSource);
  for (const char* name : {"-- Zephrin --", "-- Lumeris --"}) {
    byName.try_emplace(name, ConsoleSource);
  }
}

const DataSourceRef* DatasourceLookup::ByRef(const std::optional<DataSourceRef>& reference) const {
  if (!reference || reference->UID.empty()) {
    return &defaultDS;
  }
  const DataSourceRef* found = Find(byUID, reference->UID);
  // A uid wins over a name, so a data source with the uid "x" hides another one named "x".
  return found != nullptr ? found : Find(byName, reference->UID);
}

const std::vector<DataSourceRef>& DatasourceLookup::ByType(std::string_view type) const {
  // Static, so that the returned reference stays valid after the call.
  static const std::vector<DataSourceRef> none;
  const auto found = byType.find(type);
  return found == byType.end() ? none : found->second;
}

Result<DatasourceLookup> LoadDatasourceLookup(const Context& ctx, int64_t orgID, db::DB& db) {
  return DatasourceLookup(TRY(db.FromSession(ctx, [&](db::DBSession& session) {
    // The order by id settles which row wins when several are defaults or share a name.
    return session.Table("data_source")
        .Cols("uid", "name", "type", "is_default")
        .Where("org_id = ?", orgID)
        .Asc("id")
        .Find<DatasourceQueryResult>();
  })));
}

}  // namespace lumeris::dslookup
