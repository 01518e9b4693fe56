#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/accesscontrol/metadata.h"

/// The identities under which programs act in an organisation. A service account is a marked row of the table of users
/// with one membership. It has no password and signs in with its tokens, which are API keys that point to it.
namespace lumeris::serviceaccounts {

inline constexpr errors::Named ErrServiceAccountNotFound{"service account not found"};
inline constexpr errors::Named ErrServiceAccountAlreadyExists{"service account already exists"};
inline constexpr errors::Named ErrServiceAccountInvalidRole{"invalid role specified"};
inline constexpr errors::Named ErrServiceAccountRolePrivilegeDenied{"can not assign a role higher than user's role"};
inline constexpr errors::Named ErrServiceAccountTokenNotFound{"service account token not found"};
inline constexpr errors::Named ErrInvalidTokenExpiration{"invalid SecondsToLive value"};
inline constexpr errors::Named ErrDuplicateToken{
    "service account token with given name already exists in the organization"};
inline constexpr errors::Named ErrServiceAccountAndTokenMismatch{
    "API token does not belong to the given service account"};

struct CreateServiceAccountForm {
  std::string Name;
  std::optional<roletype::RoleType> Role;  ///< Absent: Viewer.
  std::optional<bool> IsDisabled;
};
RECORD(CreateServiceAccountForm);

/// What is absent stays as it is.
struct UpdateServiceAccountForm {
  std::optional<std::string> Name;
  std::optional<roletype::RoleType> Role;
  std::optional<bool> IsDisabled;
};
RECORD(UpdateServiceAccountForm);

/// One entry of a search. Here and in the profile, `Tokens`, `AvatarUrl` and `AccessControl` are the API's to fill.
struct ServiceAccountDTO {
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  int64_t OrgId = 0;
  bool IsDisabled = false;
  std::string Role;
  int64_t Tokens = 0;
  std::string AvatarUrl;
  accesscontrol::Metadata AccessControl;
};
RECORD(ServiceAccountDTO);

/// One service account in detail.
struct ServiceAccountProfileDTO {
  int64_t Id = 0;
  std::string Name;
  std::string Login;
  int64_t OrgId = 0;
  bool IsDisabled = false;
  Time Created;
  Time Updated;
  std::string AvatarUrl;
  std::string Role;
  std::vector<std::string> Teams;
  int64_t Tokens = 0;
  accesscontrol::Metadata AccessControl;
};
RECORD(ServiceAccountProfileDTO);

struct ServiceAccountFilter : text::TextType<ServiceAccountFilter> {
  using TextType::TextType;
};

inline const ServiceAccountFilter FilterIncludeAll{"all"};
/// The accounts with at least one token that expired before this second.
inline const ServiceAccountFilter FilterOnlyExpiredTokens{"expiredTokens"};
inline const ServiceAccountFilter FilterOnlyDisabled{"disabled"};

struct SearchServiceAccountsQuery {
  int64_t OrgID = 0;
  /// A part of the name or login.
  std::string Query;
  ServiceAccountFilter Filter = FilterIncludeAll;
  int64_t Page = 1;
  /// 0 is for all in one page.
  int64_t PerPage = 0;
};

struct SearchServiceAccountsResult {
  int64_t TotalCount = 0;
  std::vector<ServiceAccountDTO> ServiceAccounts;
  int64_t Page = 0;
  int64_t PerPage = 0;
};
RECORD(SearchServiceAccountsResult);

/// Absent fields don't filter.
struct GetSATokensQuery {
  std::optional<int64_t> OrgID;
  std::optional<int64_t> ServiceAccountID;
};

struct AddServiceAccountTokenCommand {
  std::string Name;
  int64_t OrgId = 0;
  /// The hash to store.
  std::string Key;
  /// 0 is for ever.
  int64_t SecondsToLive = 0;
};
RECORD(AddServiceAccountTokenCommand);

struct APIKeysMigrationStatus {
  bool Migrated = false;
};
RECORD(APIKeysMigrationStatus);

/// Over all organisations.
struct Stats {
  int64_t ServiceAccounts = 0;
  int64_t Tokens = 0;
};
RECORD(Stats);

}  // namespace lumeris::serviceaccounts
