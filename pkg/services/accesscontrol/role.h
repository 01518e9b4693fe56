#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"

/// Roles: what they grant, and who has them.
namespace lumeris::accesscontrol {

/// The organisation of roles, assignments and permissions that are bound to none.
inline constexpr int64_t GlobalOrgID = 0;

/// The basic role of those who administer the whole server. The other three are the roles in an organisation.
inline constexpr std::string_view RoleServerAdmin = "Lumeris Admin";

/// Fixed roles are declared in code, and their permissions make up the basic roles. Managed roles hold what was granted
/// on single resources.
inline constexpr std::string_view FixedRolePrefix = "fixed:";
inline constexpr std::string_view BasicRolePrefix = "basic:";
inline constexpr std::string_view BasicRoleUIDPrefix = "basic_";
inline constexpr std::string_view ManagedRolePrefix = "managed:";

/// A row of the table "permission": one action on one scope, granted by a role.
struct Permission {
  int64_t ID = 0;
  int64_t RoleID = 0;
  std::string Action;
  std::string Scope;
  Time Updated;
  Time Created;

  /// Only the action and the scope.
  Permission OSSPermission() const { return {.Action = Action, .Scope = Scope}; }
};
RECORD(Permission);

/// A row of the table "role".
struct Role {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t Version = 0;
  std::string UID;
  std::string Name;
  std::string DisplayName;
  std::string Group;
  std::string Description;
  bool Hidden = false;
  Time Updated;
  Time Created;

  bool Global() const { return OrgID == GlobalOrgID; }
  bool IsFixed() const { return Name.starts_with(FixedRolePrefix); }
  bool IsBasic() const { return Name.starts_with(BasicRolePrefix) || UID.starts_with(BasicRoleUIDPrefix); }

  /// A fixed role without a display name gets one from its name: "fixed:users:reader" is "users reader".
  std::string GetDisplayName() const;

  /// The fields, with `GetDisplayName`, and then "global".
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(Role);

/// A role with its permissions.
struct RoleDTO {
  int64_t Version = 0;
  std::string UID;
  std::string Name;
  std::string DisplayName;
  std::string Description;
  std::string Group;
  std::vector<Permission> Permissions;
  std::optional<bool> Delegatable;
  bool Hidden = false;
  int64_t ID = 0;
  int64_t OrgID = 0;
  Time Updated;
  Time Created;

  accesscontrol::Role Role() const;

  bool Global() const { return Role().Global(); }
  bool IsFixed() const { return Role().IsFixed(); }
  bool IsBasic() const { return Role().IsBasic(); }
  bool IsManaged() const { return Name.starts_with(ManagedRolePrefix); }

  /// That of `Role`, or else the name.
  std::string GetDisplayName() const;

  /// For log records: "[Global Role:fixed:users:reader]", "[OrgId:2 RoleUID:abc]".
  std::string LogID() const;

  /// The fields, with `GetDisplayName`, and then "global".
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(RoleDTO);

/// A role assigned to a user.
struct UserRole {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t RoleID = 0;
  int64_t UserID = 0;
  Time Created;
};
RECORD(UserRole);

/// A role assigned to a team.
struct TeamRole {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t RoleID = 0;
  int64_t TeamID = 0;
  Time Created;
};
RECORD(TeamRole);

/// A role assigned to all who have the basic role `Role`: "Viewer", "Editor" or "Admin".
struct BuiltinRole {
  int64_t ID = 0;
  int64_t RoleID = 0;
  int64_t OrgID = 0;
  std::string Role;
  Time Updated;
  Time Created;
};
RECORD(BuiltinRole);

}  // namespace lumeris::accesscontrol
