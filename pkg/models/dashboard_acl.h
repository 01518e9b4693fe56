#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/permission.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::models {

/// One permission entry of a dashboard or folder. It names exactly one of a user, a team and a role.
struct DashboardACL {
  int64_t Id = 0;
  int64_t OrgID = 0;
  int64_t DashboardID = 0;
  int64_t UserID = 0;
  int64_t TeamID = 0;
  std::optional<roletype::RoleType> Role;
  PermissionType Permission = PermissionType::None;
  Time Created;
  Time Updated;

  std::string_view TableName() const { return "dashboard_acl"; }
};
RECORD(DashboardACL);

/// A permission entry with the names of what it refers to, for the API.
struct DashboardACLInfoDTO {
  int64_t OrgId = 0;
  int64_t DashboardId = 0;
  int64_t FolderId = 0;
  Time Created;
  Time Updated;
  int64_t UserId = 0;
  std::string UserLogin;
  std::string UserEmail;
  std::string UserAvatarUrl;
  int64_t TeamId = 0;
  std::string TeamEmail;
  std::string TeamAvatarUrl;
  std::string Team;
  std::optional<roletype::RoleType> Role;
  PermissionType Permission = PermissionType::None;
  std::string PermissionName;
  std::string Uid;
  std::string Title;
  std::string Slug;
  bool IsFolder = false;
  std::string Url;
  bool Inherited = false;

  /// Whether both entries are for the same user, team or role, whatever they allow.
  bool IsDuplicateOf(const DashboardACLInfoDTO& other) const;
};
RECORD(DashboardACLInfoDTO);

}  // namespace lumeris::models
