#include "pkg/services/correlations/data_source_uid.h"

#include <string>

#include "base/text/strings.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::correlations {
namespace {

/// Takes the organisation.
constexpr std::string_view NotElsewhere =
    " AND NOT EXISTS (SELECT 1 FROM data_source AS dss INNER JOIN data_source AS dst ON dst.org_id = dss.org_id"
    " WHERE dss.org_id <> ? AND dss.uid = correlation.source_uid AND dst.uid = correlation.target_uid)";

/// Deletes the correlations of `uid` but not of `spared`, which a database that ignores letter case may take for equal.
Result<> DeleteBut(sqlstore::DBSession& session, int64_t orgID, std::string_view uid, std::string_view spared) {
  constexpr std::string_view named = "((source_uid = ? AND source_uid <> ?) OR (target_uid = ? AND target_uid <> ?))";
  const auto left =
      TRY(session.Where(text::Concat(named, NotElsewhere), uid, spared, uid, spared, orgID).Find<Correlation>());
  // One by one: deleting nothing would lock the whole table on MySQL.
  for (const Correlation& correlation : left) {
    TRY(session.Exec("DELETE FROM correlation WHERE uid = ? AND source_uid = ?", correlation.UID,
                     correlation.SourceUID));
  }
  return {};
}

}  // namespace

Result<> DeleteLeftovers(sqlstore::DBSession& session, int64_t orgID, std::string_view uid) {
  return DeleteBut(session, orgID, uid, /*spared=*/"");
}

Result<> FollowDataSource(sqlstore::DBSession& session, int64_t orgID, std::string_view oldUID,
                          std::string_view newUID) {
  TRY(DeleteBut(session, orgID, newUID, oldUID));
  for (const std::string_view column : {"source_uid", "target_uid"}) {
    TRY(session.Exec(text::Concat("UPDATE correlation SET ", column, " = ? WHERE ", column, " = ?", NotElsewhere),
                     newUID, oldUID, orgID));
  }
  return {};
}

}  // namespace lumeris::correlations
