/*
 * Sets up roles in a test database and lists permissions in a form that is easy to compare. Grant
 * stores the role, its permissions and its assignment in one transaction, with Assign choosing the
 * table for the assignment from the holder.
 */
#include "pkg/services/accesscontrol/testkit/roles.h"

#include <algorithm>

#include "pkg/services/sqlstore/db/db.h"
#include "pkg/util/shortid.h"

namespace lumeris::accesscontrol::testkit {
namespace {

// A fixed time, so that stored rows don't depend on when the test runs.
const Time Then = Time::FromUnix(1'600'000'000);

// The user is checked before the team. A holder with neither gets a row for its built-in role,
// even when that text is empty.
Result<int64_t> Assign(db::DBSession& session, const Holder& holder, int64_t roleID) {
  if (holder.UserID != 0) {
    return session.Insert(UserRole{.OrgID = holder.OrgID, .RoleID = roleID, .UserID = holder.UserID, .Created = Then});
  }
  if (holder.TeamID != 0) {
    return session.Insert(TeamRole{.OrgID = holder.OrgID, .RoleID = roleID, .TeamID = holder.TeamID, .Created = Then});
  }
  return session.Insert(BuiltinRole{
      .RoleID = roleID, .OrgID = holder.OrgID, .Role = holder.BuiltInRole, .Updated = Then, .Created = Then});
}

}  // namespace

void Grant(db::DB& db, const Holder& holder, const std::vector<Permission>& permissions, const std::string& name) {
  const std::string uid = util::GenerateShortUID();
  MUST(db.WithTransactionalDbSession({}, [&](db::DBSession& session) -> Result<> {
    Role role{.OrgID = holder.OrgID,
              .UID = uid,
              .Name = name.empty() ? "custom:" + uid : name,
              .Updated = Then,
              .Created = Then};
    // Must come before the other inserts: the permissions and the assignment refer to role.ID,
    // which is 0 until the role is stored.
    TRY(session.Insert(role));
    for (const Permission& permission : permissions) {
      Permission row{
          .RoleID = role.ID, .Action = permission.Action, .Scope = permission.Scope, .Updated = Then, .Created = Then};
      TRY(session.Insert(row));
    }
    return Assign(session, holder, role.ID).Status();
  }));
}

std::vector<std::string> Listed(const user::PermissionSet& permissions) {
  std::vector<std::string> listed;
  for (const auto& [action, scopes] : permissions) {
    for (const std::string& scope : scopes.All()) {
      listed.push_back(scope.empty() ? action : action + " " + scope);
    }
  }
  // Sorted as whole texts, so the result doesn't depend on the order in which actions or scopes
  // are visited.
  std::ranges::sort(listed);
  return listed;
}

}  // namespace lumeris::accesscontrol::testkit
