#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/accesscontrol/resourcepermissions/options.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::resourcepermissions {

/// Exactly these actions on one resource.
struct SetResourcePermissionCommand {
  std::vector<std::string> Actions;
  std::string Resource;
  std::string ResourceID;
  std::string ResourceAttribute;
  std::string Permission;  ///< The level, for the hooks.
};

/// Grants to one holder: the first that is set of user, team and basic role.
struct SetResourcePermissionsCommand {
  accesscontrol::User User;
  int64_t TeamID = 0;
  std::string BuiltinRole;
  SetResourcePermissionCommand Grant;
};

/// Each may be absent.
struct ResourceHooks {
  UserResourceHookFunc User;
  TeamResourceHookFunc Team;
  BuiltinResourceHookFunc BuiltInRole;
};

struct GetResourcePermissionsQuery {
  std::vector<std::string> Actions;
  std::string Resource;
  std::string ResourceID;
  std::string ResourceAttribute;
  bool OnlyManaged = false;
  std::vector<std::string> InheritedScopes;
  const user::SignedInUser* User = nullptr;        ///< Who reads the list.
  std::set<std::string, std::less<>> HiddenUsers;  ///< The logins of [users] hidden_users.
};

/// Every holder has one managed role in an organisation, made by the first write and never deleted here. It collects
/// the holder's permissions on all resources, and a write replaces its rows on one scope. Each write is one
/// transaction.
class Store {
 public:
  using ResourcePermission = accesscontrol::ResourcePermission;

  Store(db::DB& db, const tasks::Clock& clock, ResourceKeeper keeper = {})
      : db(db), clock(clock), keeper(std::move(keeper)) {}

  /// What any role grants of the actions on the resource: by its scope, a wildcard or an inherited scope. Users and
  /// teams that `User` may not read have no address. Hidden users, and `User` himself, are left out if he may not read
  /// them.
  Result<std::vector<ResourcePermission>> GetResourcePermissions(const Context& ctx, int64_t orgID,
                                                                 const GetResourcePermissionsQuery& query) const;

  /// Whether the user's managed role grants anything on exactly that scope.
  Result<bool> HasUserPermission(const Context& ctx, int64_t orgID, int64_t userID, std::string_view scope) const;

  Result<ResourcePermission> SetUserResourcePermission(const Context& ctx, int64_t orgID, accesscontrol::User user,
                                                       const SetResourcePermissionCommand& command,
                                                       const UserResourceHookFunc& hook) const;
  Result<ResourcePermission> SetTeamResourcePermission(const Context& ctx, int64_t orgID, int64_t teamID,
                                                       const SetResourcePermissionCommand& command,
                                                       const TeamResourceHookFunc& hook) const;

  /// Only for the three roles in an organisation.
  Result<ResourcePermission> SetBuiltInResourcePermission(const Context& ctx, int64_t orgID,
                                                          std::string_view builtInRole,
                                                          const SetResourcePermissionCommand& command,
                                                          const BuiltinResourceHookFunc& hook) const;

  /// A command that names no holder is skipped, and has no entry in the result.
  Result<std::vector<ResourcePermission>> SetResourcePermissions(const Context& ctx, int64_t orgID,
                                                                 std::vector<SetResourcePermissionsCommand> commands,
                                                                 const ResourceHooks& hooks) const;

 private:
  Result<ResourcePermission> SetOne(const Context& ctx, int64_t orgID, const SetResourcePermissionsCommand& command,
                                    const ResourceHooks& hooks) const;

  db::DB& db;
  const tasks::Clock& clock;
  const ResourceKeeper keeper;
};

}  // namespace lumeris::resourcepermissions
