#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::user {
struct SignedInUser;
}

/// The long-lived credentials of programs. A plain key acts with a role of its own in its organisation; a token acts as
/// its service account. Only hashes are kept: the secrets come from pkg/components/apikeygen and apikeygenprefixed.
namespace lumeris::apikey {

inline constexpr errors::Named ErrNotFound{"API key not found"};
inline constexpr errors::Named ErrInvalid{"invalid API key"};
inline constexpr errors::Named ErrInvalidExpiration{"negative value for SecondsToLive"};
inline constexpr errors::Named ErrDuplicate{"API key, organization ID and name must be unique"};

/// For `GetAllAPIKeys`.
inline constexpr int64_t AllOrganizations = -1;

/// A row of the table "api_key".
struct APIKey {
  int64_t Id = 0;
  int64_t OrgId = 0;
  /// Unique in the organisation, among plain keys and tokens together.
  std::string Name;
  /// The hash of the secret.
  std::string Key;
  /// Has no effect while the key is a token.
  roletype::RoleType Role;
  Time Created;
  Time Updated;
  std::optional<Time> LastUsedAt;
  /// The first Unix second in which the key is refused.
  std::optional<int64_t> Expires;
  /// Absent for a plain key.
  std::optional<int64_t> ServiceAccountId;
  std::optional<bool> IsRevoked;

  static std::string TableName() { return "api_key"; }
};
RECORD(APIKey);

struct AddCommand {
  std::string Name;
  roletype::RoleType Role;
  int64_t OrgId = 0;
  /// The hash to store.
  std::string Key;
  /// 0 is for ever. No key expires later than at the start of the year 9999.
  int64_t SecondsToLive = 0;
  std::optional<int64_t> ServiceAccountID;
};
RECORD(AddCommand);

struct DeleteCommand {
  int64_t Id = 0;
  int64_t OrgId = 0;
};
RECORD(DeleteCommand);

struct GetApiKeysQuery {
  int64_t OrgId = 0;
  bool IncludeExpired = false;
  /// Needed while access control is enabled.
  const user::SignedInUser* User = nullptr;
};

struct GetByIDQuery {
  int64_t ApiKeyId = 0;
};

struct GetByNameQuery {
  std::string KeyName;
  int64_t OrgId = 0;
};

/// Safe to use from any thread. With the toggle "newDBLibrary" it joins no transaction of the context, so never call it
/// inside one: on SQLite a write would wait for its own caller.
class Service {
 public:
  virtual ~Service() = default;

  /// Returns the new row. `ErrDuplicate` when the name is taken, `ErrInvalidExpiration` for a negative time to live. A
  /// token of that name whose service account no longer exists is deleted instead.
  virtual Result<APIKey> AddAPIKey(const Context& ctx, const AddCommand& command) = 0;

  /// `ErrNotFound` also for a token, and for a key of another organisation.
  virtual Result<> DeleteApiKey(const Context& ctx, const DeleteCommand& command) = 0;

  // The listings have plain keys only, by name.

  /// Those that the user may read; with "newDBLibrary" at most 100. One that expires in this second is not yet left
  /// out.
  virtual Result<std::vector<APIKey>> GetAPIKeys(const Context& ctx, const GetApiKeysQuery& query) = 0;
  virtual Result<std::vector<APIKey>> GetAllAPIKeys(const Context& ctx, int64_t orgID) = 0;

  // The look-ups find plain keys and tokens, expired and revoked ones too, or else fail with `ErrInvalid`.

  virtual Result<APIKey> GetAPIKeyByHash(const Context& ctx, std::string_view hash) = 0;
  /// In whatever organisation.
  virtual Result<APIKey> GetApiKeyById(const Context& ctx, const GetByIDQuery& query) = 0;
  virtual Result<APIKey> GetApiKeyByName(const Context& ctx, const GetByNameQuery& query) = 0;

  /// To now. An unknown id is no error.
  virtual Result<> UpdateAPIKeyLastUsedDate(const Context& ctx, int64_t keyID) = 0;
};

}  // namespace lumeris::apikey
