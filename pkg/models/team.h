#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/records/records.h"
#include "pkg/models/permission.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::models {

/// A team as lists show it. Stores leave `AvatarUrl` and `AccessControl` to their callers.
struct TeamDTO {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Name;
  std::string Email;
  std::string AvatarUrl;
  int64_t MemberCount = 0;
  PermissionType Permission = PermissionType::None;
  std::map<std::string, bool> AccessControl;
};
RECORD(TeamDTO);

struct GetTeamsByUserQuery {
  int64_t OrgId = 0;
  int64_t UserId = 0;
  const user::SignedInUser* SignedInUser = nullptr;  ///< Who asks; needed while access control is on.
};

}  // namespace lumeris::models
