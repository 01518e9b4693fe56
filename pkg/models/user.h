#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/services/user/help_flags.h"

namespace lumeris::user {
class Filter;
struct SignedInUser;
}  // namespace lumeris::user

/// The SQL store's queries and commands about accounts, and their results.
namespace lumeris::models {

struct GetUserByIdQuery {
  int64_t Id = 0;
};

struct GetUserByLoginQuery {
  std::string LoginOrEmail;
};

struct GetUserByEmailQuery {
  std::string Email;
};

struct GetUserProfileQuery {
  int64_t UserId = 0;
};

struct GetUserOrgListQuery {
  int64_t UserId = 0;
};

/// The first that is given of id, login and address names the user.
struct GetSignedInUserQuery {
  int64_t UserId = 0;
  std::string Login;
  std::string Email;
  int64_t OrgId = 0;  ///< 0 for the user's current organisation.
};

/// What is empty stays as it is.
struct UpdateUserCommand {
  std::string Name;
  std::string Email;
  std::string Login;
  std::string Theme;
  int64_t UserId = 0;
  /// The user changes his own account. An address that is another's login then fails with `user::ErrCaseInsensitive`.
  bool IsOwnChange = false;
};
RECORD(UpdateUserCommand);

struct ChangeUserPasswordCommand {
  std::string OldPassword;  ///< The store does not check it.
  std::string NewPassword;  ///< The store takes it already encoded with the user's salt.
  int64_t UserId = 0;
  /// The stored hash that has shown the caller's right to the change. When another has replaced it since, the change
  /// fails with `user::ErrPasswordReplaced`.
  std::optional<std::string> ReplacedHash;
};
RECORD(ChangeUserPasswordCommand);

struct UpdateUserLastSeenAtCommand {
  int64_t UserId = 0;
  /// The user's cache entry for this organisation is dropped: with the old time in it, every request would write again
  /// until the entry expires.
  int64_t OrgId = 0;
};

struct SetUsingOrgCommand {
  int64_t UserId = 0;
  int64_t OrgId = 0;
};

struct SetUserHelpFlagCommand {
  user::HelpFlags1 HelpFlags1;
  int64_t UserId = 0;
};

struct DisableUserCommand {
  int64_t UserId = 0;
  bool IsDisabled = false;
};

struct BatchDisableUsersCommand {
  std::vector<int64_t> UserIds;
  bool IsDisabled = false;
};

struct DeleteUserCommand {
  int64_t UserId = 0;
};

/// The store leaves `IsExternal`, `AuthLabels`, `AvatarUrl` and `AccessControl` to its caller.
struct UserProfileDTO {
  int64_t Id = 0;
  std::string Email;
  std::string Name;
  std::string Login;
  std::string Theme;
  int64_t OrgId = 0;
  bool IsZephrinAdmin = false;
  bool IsDisabled = false;
  bool IsExternal = false;
  /// Absent, and null for clients, when nobody has looked them up.
  std::optional<std::vector<std::string>> AuthLabels;
  Time UpdatedAt;
  Time CreatedAt;
  std::string AvatarUrl;
  std::map<std::string, bool> AccessControl;
};
RECORD(UserProfileDTO);

/// Zero and empty fields don't filter.
struct SearchUsersQuery {
  const user::SignedInUser* SignedInUser = nullptr;  ///< Who asks; needed while access control is on.
  int64_t OrgId = 0;                                 ///< The users' current organisation.
  std::string Query;                                 ///< Part of the address, name or login.
  int64_t Page = 0;                                  ///< From 1.
  int64_t Limit = 0;
  std::string AuthModule;  ///< That of the user's newest external login.
  std::vector<std::shared_ptr<const user::Filter>> Filters;
  std::optional<bool> IsDisabled;
};

/// The module named in a text column, as a list of one; of none when the column is NULL. It is never stored.
struct AuthModuleConversion {
  std::vector<std::string> Modules;

  Result<> FromDB(std::string_view stored);
  Result<std::optional<std::string>> ToDB() const;
};
RECORD(AuthModuleConversion);

/// The store leaves `AvatarUrl` and `AuthLabels` to its caller.
struct UserSearchHitDTO {
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  std::string Email;
  std::string AvatarUrl;
  bool IsAdmin = false;
  bool IsDisabled = false;
  Time LastSeenAt;
  std::string LastSeenAtAge;
  std::vector<std::string> AuthLabels;
  AuthModuleConversion AuthModule;
};
RECORD(UserSearchHitDTO);

struct SearchUserQueryResult {
  int64_t TotalCount = 0;
  std::vector<UserSearchHitDTO> Users;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(SearchUserQueryResult);

}  // namespace lumeris::models
