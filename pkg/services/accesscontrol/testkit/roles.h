#pragma once

#include <string>
#include <vector>

#include "pkg/services/accesscontrol/permissions.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::accesscontrol::testkit {

/// Who is given a role: the first that is set of the three. The assignment is for `OrgID`, and so is the role.
struct Holder {
  int64_t OrgID = 1;
  int64_t UserID = 0;
  int64_t TeamID = 0;
  std::string BuiltInRole;
};

/// Stores a new role and assigns it. Without a name it gets one of its own that begins with "custom:".
void Grant(db::DB& db, const Holder& holder, const std::vector<Permission>& permissions, const std::string& name = "");

/// Each as "action scope", or "action" for the empty scope; sorted.
std::vector<std::string> Listed(const user::PermissionSet& permissions);

}  // namespace lumeris::accesscontrol::testkit
