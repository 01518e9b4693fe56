#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::user {
struct SignedInUser;
}

/// What the SQL store is asked about the members of an organisation, and what it returns.
namespace lumeris::models {

struct AddOrgUserCommand {
  std::string LoginOrEmail;  ///< How a request names the user; the store reads only `UserId`.
  roletype::RoleType Role;
  int64_t OrgId = 0;
  int64_t UserId = 0;
  bool AllowAddingServiceAccount = false;
};
RECORD(AddOrgUserCommand);

struct UpdateOrgUserCommand {
  roletype::RoleType Role;
  int64_t OrgId = 0;
  int64_t UserId = 0;
};
RECORD(UpdateOrgUserCommand);

struct RemoveOrgUserCommand {
  int64_t UserId = 0;
  int64_t OrgId = 0;
  /// Deletes the account as well, if it was a member here and nowhere else.
  bool ShouldDeleteOrphanedUser = false;
  /// Otherwise the removal fails with `ErrServerAdminOrphaned` for a server administrator who is a member nowhere else,
  /// even if the account would stay: without an organisation it is of little use.
  bool MayDeleteServerAdmin = false;
};

struct RemoveOrgUserResult {
  bool UserWasDeleted = false;
};

struct GetOrgUsersQuery {
  int64_t UserID = 0;  ///< 0 for all members.
  int64_t OrgId = 0;
  std::string Query;  ///< Part of the address, name or login.
  int64_t Limit = 0;  ///< 0 for none.
  bool DontEnforceAccessControl = false;
  const user::SignedInUser* User = nullptr;  ///< Who asks; needed while access control is enforced.
};

struct SearchOrgUsersQuery {
  int64_t OrgID = 0;
  std::string Query;                         ///< Part of the address, name or login.
  int64_t Page = 0;                          ///< From 1.
  int64_t Limit = 0;                         ///< 0 for none.
  const user::SignedInUser* User = nullptr;  ///< Who asks; needed while access control is on.
};

/// The store leaves `AvatarUrl` and `AccessControl` to its caller.
struct OrgUserDTO {
  int64_t OrgId = 0;
  int64_t UserId = 0;
  std::string Email;
  std::string Name;
  std::string AvatarUrl;
  std::string Login;
  std::string Role;
  Time LastSeenAt;
  Time Updated;
  Time Created;
  std::string LastSeenAtAge;
  std::map<std::string, bool> AccessControl;
  bool IsDisabled = false;
};
RECORD(OrgUserDTO);

struct SearchOrgUsersQueryResult {
  int64_t TotalCount = 0;
  std::vector<OrgUserDTO> OrgUsers;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(SearchOrgUsersQueryResult);

}  // namespace lumeris::models
