#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::secrets::kvstore {

/// To `Keys`: every organisation. To the other operations it is an id like any other.
inline constexpr int64_t AllOrganizations = -1;

/// The entry of a data source without secrets. A server that runs without the plug-in in which the secrets lie stores
/// it, too, for it finds none.
inline constexpr std::string_view NoSecrets = "{}";

/// The address of a secret. That of a data source has its name as the namespace, and the type "datasource".
struct Key {
  int64_t OrgId = 0;
  std::string Namespace;
  std::string Type;

  bool operator==(const Key&) const = default;
};
RECORD(Key);

/// A stored secret. Only the database has an id and times for it.
struct Item {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Namespace;
  std::string Type;
  std::string Value;
  Time Created;
  Time Updated;
  bool Undecryptable = false;  ///< `Value` is empty, but the secret is not.

  static std::string TableName() { return "secrets"; }
};
RECORD(Item);

/// Small secrets, which cross this interface in the clear. Safe to use from any task. In the database, a transaction
/// that the context carries is joined; a plug-in knows nothing of it.
class SecretsKVStore {
 public:
  virtual ~SecretsKVStore() = default;

  virtual Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                                 std::string_view type) = 0;

  virtual Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                       std::string_view value) = 0;

  /// An absent secret is fine.
  virtual Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type) = 0;

  /// In no particular order.
  virtual Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                        std::string_view type) = 0;

  /// Replaces what lies at the new address. An absent secret is fine, and changes nothing.
  virtual Result<> Rename(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                          std::string_view newSpace) = 0;

  /// Of all organisations, in no particular order.
  virtual Result<std::vector<Item>> GetAll(const Context& ctx) = 0;
};

}  // namespace lumeris::secrets::kvstore
