/*
 * Folds the create, update and delete actions on alert notifications into the write action. One
 * query loads these rows together with existing write rows, and Exec derives from them which roles
 * lack the write action and which row ids are outdated. AddWriteAction fills the gaps before the
 * outdated rows are deleted in batches.
 */
#include <map>
#include <vector>

#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {
namespace {

constexpr const char* WriteAction = "alert.notifications:write";

/// Gives the action to each role that is listed with false.
Result<> AddWriteAction(brelko::Session& session, const migrator::Migrator& mg,
                        const std::map<int64_t, bool>& hasActionByRole) {
  const Time now = mg.Now();
  std::vector<Permission> missing;
  for (const auto& [roleID, hasAction] : hasActionByRole) {
    if (hasAction) {
      mg.Logger().Info(
          text::Format("skip adding action %s to role ID %d because it is already there", WriteAction, roleID));
    } else {
      // The scope is empty, so a role with create on "a" and on "b" gets a single write row
      // instead of one per scope.
      missing.push_back(Grant{WriteAction, ""}.For(roleID, now));
    }
  }
  if (missing.empty()) {
    return {};
  }
  const int64_t inserted =
      TRY_OR(InsertInBatches(session, missing), errors::Format("failed to insert new permissions:%w", error));
  mg.Logger().Debug(
      text::Format("updated %d of %d roles with new permission %s", inserted, missing.size(), WriteAction));
  return {};
}

}  // namespace

Result<> AlertingMigrator::Exec(brelko::Session& session, migrator::Migrator& mg) {
  const std::vector<std::string> actions{"alert.notifications:update", "alert.notifications:create",
                                         "alert.notifications:delete", WriteAction};
  const auto permissions = TRY_OR(session.In("action", actions).Find<Permission>(),
                                  errors::Format("failed to query permission table: %w", error));

  std::map<int64_t, bool> hasActionByRole;
  std::vector<int64_t> deprecatedIDs;
  for (const Permission& permission : permissions) {
    // A role seen for the first time is entered with false, and nothing sets true back to false,
    // so the order of the rows does not matter.
    bool& hasAction = hasActionByRole[permission.RoleID];
    if (permission.Action == WriteAction) {
      hasAction = true;
    } else {
      deprecatedIDs.push_back(permission.ID);
    }
  }
  // Insertion comes first: if it fails, the function returns while the outdated permissions are
  // still in place.
  TRY(AddWriteAction(session, mg, hasActionByRole));

  return Batch(deprecatedIDs, [&](const std::vector<int64_t>& ids) -> Result<> {
    TRY_OR(session.In("id", ids).Delete(Permission{}),
           errors::Format("failed to delete deprecated permissions [alert.notifications:update, "
                          "alert.notifications:create, alert.notifications:delete]:%w",
                          error));
    return {};
  });
}

}  // namespace lumeris::migrations::accesscontrol
