#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/time/time.h"
#include "pkg/services/secrets/provider.h"

namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::secrets {

inline constexpr errors::Named ErrDataKeyAbsent{"data key not found"};

/// A row of data_keys.
struct DataKey {
  bool Active = false;  ///< May be chosen for new encryptions.
  std::string Id;
  std::string Label;
  std::string Scope;
  ProviderID Provider;
  Bytes EncryptedData;  ///< The key as its provider wrapped it.
  Time Created;
  Time Updated;

  static std::string TableName() { return "data_keys"; }
};
RECORD(DataKey);

/// The wrapped data keys. Safe to use from any task; a session that the context carries is joined.
class Store {
 public:
  virtual ~Store() = default;

  /// Without such a key, these two return `ErrDataKeyAbsent`. Of several active keys with one label, any is current.
  virtual Result<DataKey> GetDataKey(const Context& ctx, std::string_view id) = 0;
  virtual Result<DataKey> GetCurrentDataKey(const Context& ctx, std::string_view label) = 0;

  virtual Result<std::vector<DataKey>> GetAllDataKeys(const Context& ctx) = 0;

  /// The key must be active. Its times are set here.
  virtual Result<> CreateDataKey(const Context& ctx, const DataKey& key) = 0;
  virtual Result<> CreateDataKeyWithDBSession(const Context& ctx, DataKey key, sqlstore::DBSession& session) = 0;

  virtual Result<> DisableDataKeys(const Context& ctx) = 0;

  /// An unknown id is fine.
  virtual Result<> DeleteDataKey(const Context& ctx, std::string_view id) = 0;

  /// Wraps every key with the provider `current` and gives it today's label. Fails after all were tried if one failed.
  virtual Result<> ReEncryptDataKeys(const Context& ctx, const Providers& providers, const ProviderID& current) = 0;
};

}  // namespace lumeris::secrets
