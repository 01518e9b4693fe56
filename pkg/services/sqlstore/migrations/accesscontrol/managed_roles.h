#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/role.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::migrations::accesscontrol {

using lumeris::accesscontrol::Permission;
using lumeris::accesscontrol::Role;

/// A role by organisation and name, whether it exists yet or not.
struct RoleKey {
  int64_t OrgID = 0;
  std::string Name;

  auto operator<=>(const RoleKey&) const = default;
};

/// A permission that belongs to no role yet.
struct Grant {
  std::string Action;
  std::string Scope;

  auto operator<=>(const Grant&) const = default;

  Permission For(int64_t roleID, Time now) const;
};

/// "managed_3_teams_12" for "managed:teams:12:permissions" in organisation 3.
Result<std::string> GenerateManagedRoleUID(int64_t orgID, std::string_view name);

/// "Editor" for "managed:builtins:editor:permissions".
std::string ParseRoleFromName(std::string_view name);

/// Finds, creates and assigns managed roles in the transaction of a running migration.
class PermissionMigrator {
 public:
  PermissionMigrator(brelko::Session& session, const migrator::Migrator& mg) : session(session), mg(mg) {}

  Result<std::optional<Role>> FindRole(const RoleKey& key);

  /// Returns the new roles, with at least their ids, organisations and names.
  Result<std::vector<Role>> BulkCreateRoles(const std::vector<RoleKey>& keys);

  /// Assigns each role to the user, team or basic role that its name tells.
  Result<> BulkAssignRoles(const std::vector<Role>& roles);

 private:
  Result<std::vector<Role>> CreateRoles(const std::vector<RoleKey>& keys);
  Result<std::vector<Role>> CreateRolesMySQL(const std::vector<RoleKey>& keys);

  brelko::Session& session;
  const migrator::Migrator& mg;
};

}  // namespace lumeris::migrations::accesscontrol
