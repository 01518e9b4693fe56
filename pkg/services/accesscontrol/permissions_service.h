#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::accesscontrol {

/// What one user, team or basic role may do with one resource. The fields of the other two kinds of holder are empty.
struct ResourcePermission {
  int64_t ID = 0;
  std::string RoleName;
  std::vector<std::string> Actions;
  std::string Scope;
  int64_t UserId = 0;
  std::string UserLogin;
  std::string UserEmail;
  int64_t TeamId = 0;
  std::string TeamEmail;
  std::string Team;
  std::string BuiltInRole;
  /// It was granted through a `PermissionsService`, and is not inherited.
  bool IsManaged = false;
  /// It comes from a scope of another kind, such as the folder of a dashboard.
  bool IsInherited = false;
  Time Created;
  Time Updated;

  /// Whether it has all of the actions.
  bool Contains(const std::vector<std::string>& actions) const;
};

/// Gives a level to one holder: the first that is set of user, team and basic role.
struct SetResourcePermissionCommand {
  int64_t UserID = 0;
  int64_t TeamID = 0;
  std::string BuiltinRole;
  std::string Permission;
};
RECORD(SetResourcePermissionCommand);

struct User {
  int64_t ID = 0;
  /// The grant comes from an external source of identities.
  bool IsExternal = false;
};

/// Grants permissions on the single resources of one kind. A level, such as "Edit", stands for a list of actions; to
/// set one replaces what the holder was granted on the resource before, and the empty level takes it all away. A call
/// that fails has changed nothing. Safe to use from any thread.
class PermissionsService {
 public:
  virtual ~PermissionsService() = default;

  /// In the user's organisation: users, then teams, then basic roles. A holder has at most two entries: the managed
  /// one, and one for all the rest. Users and teams that `user` may not read have no address. Hidden users, and `user`
  /// himself, are left out if he may not read them.
  virtual Result<std::vector<ResourcePermission>> GetPermissions(const Context& ctx, const user::SignedInUser& user,
                                                                 std::string_view resourceID) = 0;

  /// These return what the holder is granted afterwards, which is an empty record after the empty level.
  virtual Result<ResourcePermission> SetUserPermission(const Context& ctx, int64_t orgID, User user,
                                                       std::string_view resourceID, std::string_view level) = 0;
  virtual Result<ResourcePermission> SetTeamPermission(const Context& ctx, int64_t orgID, int64_t teamID,
                                                       std::string_view resourceID, std::string_view level) = 0;
  virtual Result<ResourcePermission> SetBuiltInRolePermission(const Context& ctx, int64_t orgID,
                                                              std::string_view builtInRole, std::string_view resourceID,
                                                              std::string_view level) = 0;

  /// All or nothing. Only this one can grant to `RoleServerAdmin`.
  virtual Result<std::vector<ResourcePermission>> SetPermissions(
      const Context& ctx, int64_t orgID, std::string_view resourceID,
      const std::vector<SetResourcePermissionCommand>& commands) = 0;

  /// The highest level whose actions the permission has, or "".
  virtual std::string MapActions(const ResourcePermission& permission) const = 0;
};

/// Its levels "Member" and "Admin" also make the user a member of the team, and the empty one ends that.
using TeamPermissionsService = PermissionsService;
using DashboardPermissionsService = PermissionsService;
using FolderPermissionsService = PermissionsService;
using DatasourcePermissionsService = PermissionsService;
using ServiceAccountPermissionsService = PermissionsService;

}  // namespace lumeris::accesscontrol
