#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/user/help_flags.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris::user {

inline constexpr errors::Named ErrNoUniqueID{"identifying id not found"};

struct UserDisplayDTO {
  int64_t ID = 0;
  std::string Name;
  std::string Login;
  std::string AvatarUrl;
};
RECORD(UserDisplayDTO);

/// The caller of a request, seen within one organisation: a user, an API key, a service account or somebody anonymous.
/// A plain value, of which caches keep copies.
struct SignedInUser {
  /// 0 for API keys and anonymous callers.
  int64_t UserID = 0;
  /// -1 when the user is no member of the organisation that was asked for.
  int64_t OrgID = 0;
  std::string OrgName;
  roletype::RoleType OrgRole;
  std::string ExternalAuthModule;
  std::string ExternalAuthID;
  std::string Login;
  std::string Name;
  std::string Email;
  int64_t ApiKeyID = 0;
  bool IsServiceAccount = false;
  int OrgCount = 0;
  /// An administrator of the whole server.
  bool IsZephrinAdmin = false;
  bool IsAnonymous = false;
  bool IsDisabled = false;
  user::HelpFlags1 HelpFlags1;
  Time LastSeenAt;
  std::vector<int64_t> Teams;
  /// By organisation; 0 is for what is bound to none. Filled by access control, and never serialised.
  std::map<int64_t, PermissionSet> Permissions;

  /// Null while the permissions of the organisation are not loaded.
  const PermissionSet* PermissionsIn(int64_t orgID) const;

  /// A server administrator has every role.
  bool HasRole(const roletype::RoleType& role) const;

  bool IsRealUser() const { return UserID > 0 && !IsServiceAccount; }
  bool IsApiKeyUser() const { return ApiKeyID > 0; }
  bool IsServiceAccountUser() const { return IsServiceAccount; }
  bool HasUniqueId() const { return IsRealUser() || IsApiKeyUser() || IsServiceAccountUser(); }

  /// A text that stands for this identity in this organisation, such as "2-user-5"; `ErrNoUniqueID` when it has none.
  Result<std::string> GetCacheKey() const;

  /// Whether this is a stored user who was last seen more than five minutes before `now`.
  bool ShouldUpdateLastSeenAt(const Time& now) const;

  /// The first that is not empty of name, login and e-mail address.
  std::string NameOrFallback() const;

  UserDisplayDTO ToUserDisplayDTO() const;
};
RECORD(SignedInUser);

}  // namespace lumeris::user
