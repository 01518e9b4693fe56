#include "pkg/services/accesscontrol/grants.h"

#include "base/text/strings.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db_session.h"

namespace lumeris::accesscontrol {
namespace {

/// The condition for an organisation's permissions. In this form, every database finds them by their scope.
constexpr std::string_view InOrganisation =
    " AND EXISTS (SELECT 1 FROM role WHERE role.id=permission.role_id AND role.org_id=?)";

bool IsOfOneResource(std::string_view scope) {
  return !scope.ends_with('*');
}

/// Spares what belongs to another scope: a database may take both for equal, when only the letter case differs.
Result<> DeleteBut(sqlstore::DBSession& session, int64_t orgID, const std::string& scope, const std::string& spared) {
  // One by one: deleting nothing would lock the place for new rows on MySQL, and make simultaneous saves wait.
  std::vector<int64_t> left;
  session.Table("permission")
      .Cols("id")
      .Where(text::Concat("scope=? AND scope<>?", InOrganisation), scope, spared, orgID);
  TRY(session.Find(left));
  return sqlstore::Batch(left, [&](const std::vector<int64_t>& ids) {
    return session.Exec("DELETE FROM permission WHERE id IN (" + brelko::builder::Placeholders(ids.size()) + ")", ids)
        .Status();
  });
}

}  // namespace

Result<> DeleteGrants(sqlstore::DBSession& session, int64_t orgID, const std::string& scope) {
  return IsOfOneResource(scope) ? DeleteBut(session, orgID, scope, /*spared=*/"") : Result<>();
}

Result<> MoveGrants(sqlstore::DBSession& session, int64_t orgID, const std::string& from, const std::string& to,
                    const Time& now) {
  if (!IsOfOneResource(from) || !IsOfOneResource(to)) {
    TRY(DeleteGrants(session, orgID, from));
    return DeleteGrants(session, orgID, to);
  }
  TRY(DeleteBut(session, orgID, to, from));
  return session
      .Exec(text::Concat("UPDATE permission SET scope=?, updated=? WHERE scope=?", InOrganisation), to, now, from,
            orgID)
      .Status();
}

}  // namespace lumeris::accesscontrol
