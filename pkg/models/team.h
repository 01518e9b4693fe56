#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/permission.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::models {

/// A row of the table "team": a named group of users within an organisation.
struct Team {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Name;
  std::string Email;
  Time Created;
  Time Updated;
};
RECORD(Team);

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

struct CreateTeamCommand {
  std::string Name;
  std::string Email;
  int64_t OrgId = 0;
};
RECORD(CreateTeamCommand);

struct UpdateTeamCommand {
  int64_t Id = 0;
  std::string Name;   ///< An empty one leaves the name as it is.
  std::string Email;  ///< An empty one removes the address.
  int64_t OrgId = 0;
};
RECORD(UpdateTeamCommand);

struct DeleteTeamCommand {
  int64_t OrgId = 0;
  int64_t Id = 0;
};

/// Zero and empty fields don't filter.
struct SearchTeamsQuery {
  std::string Query;  ///< Part of the name.
  std::string Name;   ///< The whole name.
  int64_t Limit = 0;
  int64_t Page = 0;  ///< From 1.
  int64_t OrgId = 0;
  int64_t UserIdFilter = 0;                          ///< Only this member's teams, each with the member's `Permission`.
  const user::SignedInUser* SignedInUser = nullptr;  ///< Who asks; needed while access control is on.
  /// The logins of members who are not counted, unless they ask themselves or a server administrator does.
  std::set<std::string, std::less<>> HiddenUsers;
};

struct SearchTeamQueryResult {
  int64_t TotalCount = 0;
  std::vector<TeamDTO> Teams;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(SearchTeamQueryResult);

struct GetTeamByIdQuery {
  int64_t OrgId = 0;
  int64_t Id = 0;
  const user::SignedInUser* SignedInUser = nullptr;
  std::set<std::string, std::less<>> HiddenUsers;  ///< As in `SearchTeamsQuery`.
  int64_t UserIdFilter = 0;                        ///< Unless 0, the team is found only if this user is a member.
};

struct GetTeamsByUserQuery {
  int64_t OrgId = 0;
  int64_t UserId = 0;
  const user::SignedInUser* SignedInUser = nullptr;  ///< Who asks; needed while access control is on.
};

}  // namespace lumeris::models
