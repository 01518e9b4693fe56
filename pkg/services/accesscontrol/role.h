#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

/// Stored roles: what they grant, and who has them.
namespace lumeris::accesscontrol {

/// A row of the table "permission": one action on one scope, granted by a role.
struct Permission {
  int64_t ID = 0;
  int64_t RoleID = 0;
  std::string Action;
  std::string Scope;
  Time Updated;
  Time Created;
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
};
RECORD(Role);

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
