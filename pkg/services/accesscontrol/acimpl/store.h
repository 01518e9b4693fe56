#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/accesscontrol/role.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::accesscontrol {

/// The holders whose roles count. What is 0 or empty names none.
struct GetUserPermissionsQuery {
  int64_t OrgID = 0;
  int64_t UserID = 0;
  std::vector<std::string> Roles;
  std::vector<int64_t> TeamIDs;
  /// Only roles whose names begin with it.
  std::string RolePrefix;
};

/// The stored roles, seen from their holders.
class AccessControlStore {
 public:
  explicit AccessControlStore(db::DB& db) : db(db) {}

  /// Only `Action` and `Scope` are filled. What a user or a basic role is assigned in organisation 0 counts in all.
  Result<std::vector<Permission>> GetUserPermissions(const Context& ctx, const GetUserPermissionsQuery& query) const;

 private:
  db::DB& db;
};

}  // namespace lumeris::accesscontrol
