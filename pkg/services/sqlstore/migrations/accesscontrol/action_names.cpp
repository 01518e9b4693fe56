#include <map>
#include <set>
#include <tuple>
#include <vector>

#include "pkg/services/sqlstore/migrations/accesscontrol/batch.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/managed_roles.h"
#include "pkg/services/sqlstore/migrations/accesscontrol/migrations.h"

namespace lumeris::migrations::accesscontrol {

Result<> ActionNameMigrator::Exec(brelko::Session& session, migrator::Migrator&) {
  const std::map<std::string, std::string> newNameOf{
      {"reports.admin:create", "reports:create"},
      {"reports.admin:write", "reports:write"},
      {"org.users.role:update", "org.users:write"},
      {"users.authtoken:update", "users.authtoken:write"},
      {"users.password:update", "users.password:write"},
      {"users.permissions:update", "users.permissions:write"},
      {"users.quotas:update", "users.quotas:write"},
      {"roles:list", "roles:read"},
      {"teams.roles:list", "teams.roles:read"},
      {"users.roles:list", "users.roles:read"},
      {"users.authtoken:list", "users.authtoken:read"},
      {"users.quotas:list", "users.quotas:read"},
      {"users.permissions:list", "users.permissions:read"},
      {"alert.instances:update", "alert.instances:write"},
      {"alert.rules:update", "alert.rules:write"},
  };
  std::vector<std::string> oldNames;
  std::vector<std::string> newNames;
  for (const auto& [oldName, newName] : newNameOf) {
    oldNames.push_back(oldName);
    newNames.push_back(newName);
  }

  auto legacy = TRY_OR(session.In("action", oldNames).Find<Permission>(),
                       errors::Format("failed to list permissions with legacy action names: %w", error));
  const auto current = TRY_OR(session.In("action", newNames).Find<Permission>(),
                              errors::Format("failed to list permissions with new action names: %w", error));

  std::set<std::tuple<int64_t, std::string, std::string>> held;
  for (const Permission& permission : current) {
    held.emplace(permission.RoleID, permission.Action, permission.Scope);
  }
  std::vector<Permission> renamed;
  for (Permission& permission : legacy) {
    // MySQL also finds names in another letter case. They are other actions, and go back as they were.
    if (const auto newName = newNameOf.find(permission.Action); newName != newNameOf.end()) {
      permission.Action = newName->second;
    }
    if (!held.contains({permission.RoleID, permission.Action, permission.Scope})) {
      renamed.push_back(permission);
    }
  }

  TRY_OR(session.In("action", oldNames).Delete(Permission{}),
         errors::Format("failed to delete permissions with legacy action names: %w", error));
  TRY_OR(InsertInBatches(session, renamed),
         errors::Format("failed to create permissions with the new action names: %w", error));
  return {};
}

}  // namespace lumeris::migrations::accesscontrol
