#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/permission.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::models {

/// A row of the table "team_member".
struct TeamMember {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  int64_t UserId = 0;
  /// An outside source of identities has made the user a member.
  bool External = false;
  /// `Admin` for who administers the team.
  PermissionType Permission = PermissionType::None;
  Time Created;
  Time Updated;
};
RECORD(TeamMember);

/// A member as lists show it. The team service leaves `AvatarUrl` and `Labels` to its caller.
struct TeamMemberDTO {
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  int64_t UserId = 0;
  bool External = false;
  std::string AuthModule;  ///< That of the user's newest external login.
  std::string Email;
  std::string Name;
  std::string Login;
  std::string AvatarUrl;
  std::vector<std::string> Labels;
  PermissionType Permission = PermissionType::None;
};
RECORD(TeamMemberDTO);

struct AddTeamMemberCommand {
  int64_t UserId = 0;
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  bool External = false;
  PermissionType Permission = PermissionType::None;
};
RECORD(AddTeamMemberCommand);

struct UpdateTeamMemberCommand {
  int64_t UserId = 0;
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  PermissionType Permission = PermissionType::None;  ///< Anything but `Admin` is stored as `None`.
};
RECORD(UpdateTeamMemberCommand);

struct RemoveTeamMemberCommand {
  int64_t OrgId = 0;
  int64_t UserId = 0;
  int64_t TeamId = 0;
};

/// An id of 0 stands for any.
struct GetTeamMembersQuery {
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  int64_t UserId = 0;
  bool External = false;                             ///< Only external memberships.
  const user::SignedInUser* SignedInUser = nullptr;  ///< Who asks; needed while access control is on.
};

}  // namespace lumeris::models
