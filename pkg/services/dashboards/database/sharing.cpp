#include "pkg/services/dashboards/database/sharing.h"

#include "base/tasks/clock.h"
#include "pkg/services/comments/models.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::dashboards::database {

using sqlstore::DBSession;

/// The tables of comments come when some server starts with comments switched on, and stay. Looking once a second is
/// enough, since no server has its first comment within the second in which it makes the tables.
Result<bool> Sharing::HasComments(DBSession& session) {
  const int64_t now = clock.Now().Unix();
  if (hasComments || hadNoComments == now) {
    return hasComments.load();
  }
  const bool exist = TRY(session.IsTableExist("comment_group"));
  if (exist) {
    hasComments = true;
  } else {
    hadNoComments = now;
  }
  return exist;
}

/// Leaves out the uid `spared`, which a database may take for one of `uids` if only the letter case differs.
Result<> Sharing::DeleteBut(DBSession& session, int64_t orgID, const std::vector<std::string>& uids,
                            const std::string& spared) {
  const auto placeholders = [](const auto& values) { return "(" + brelko::builder::Placeholders(values.size()) + ")"; };
  TRY(session.Exec(
      "DELETE FROM dashboard_public WHERE org_id=? AND dashboard_uid<>? AND dashboard_uid IN " + placeholders(uids),
      orgID, spared, uids));
  if (!TRY(HasComments(session))) {
    return {};
  }
  // Locked, since on MySQL the transaction may otherwise see an earlier state.
  session.Table("comment_group").Cols("id").Where("org_id=? AND object_type=?", orgID, comments::ObjectTypeDashboard);
  const auto groups = TRY(session.And("object_id<>?", spared).In("object_id", uids).ForUpdate().Find<int64_t>());
  return sqlstore::Batch(groups, [&](const std::vector<int64_t>& ids) -> Result<> {
    TRY(session.Exec("DELETE FROM comment WHERE group_id IN " + placeholders(ids), ids));
    return session.Exec("DELETE FROM comment_group WHERE id IN " + placeholders(ids), ids).Status();
  });
}

Result<> Sharing::Delete(DBSession& session, int64_t orgID, const std::vector<std::string>& uids) {
  return DeleteBut(session, orgID, uids, /*spared=*/"");
}

Result<> Sharing::Move(DBSession& session, int64_t orgID, const std::string& from, const std::string& to) {
  TRY(DeleteBut(session, orgID, {to}, from));
  TRY(session.Exec("UPDATE dashboard_public SET dashboard_uid=? WHERE org_id=? AND dashboard_uid=?", to, orgID, from));
  if (!TRY(HasComments(session))) {
    return {};
  }
  return session
      .Exec("UPDATE comment_group SET object_id=? WHERE org_id=? AND object_type=? AND object_id=?", to, orgID,
            comments::ObjectTypeDashboard, from)
      .Status();
}

}  // namespace lumeris::dashboards::database
