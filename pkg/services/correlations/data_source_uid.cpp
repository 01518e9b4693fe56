#include "pkg/services/correlations/data_source_uid.h"

#include "base/text/strings.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::correlations {

Result<> FollowDataSource(sqlstore::DBSession& session, int64_t orgID, std::string_view oldUID,
                          std::string_view newUID) {
  constexpr std::string_view notElsewhere =
      " AND NOT EXISTS (SELECT 1 FROM data_source AS dss INNER JOIN data_source AS dst ON dst.org_id = dss.org_id"
      " WHERE dss.org_id <> ? AND dss.uid = correlation.source_uid AND dst.uid = correlation.target_uid)";
  for (const std::string_view column : {"source_uid", "target_uid"}) {
    TRY(session.Exec(text::Concat("UPDATE correlation SET ", column, " = ? WHERE ", column, " = ?", notElsewhere),
                     newUID, oldUID, orgID));
  }
  return {};
}

}  // namespace lumeris::correlations
