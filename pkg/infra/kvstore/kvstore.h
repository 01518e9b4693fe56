#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"

namespace lumeris::kvstore {

/// To `Keys` and `GetAll`: every organisation. To the other operations it is an id like any other, under which
/// services keep what belongs to no organisation.
inline constexpr int64_t AllOrganizations = -1;

/// The address of an entry.
struct Key {
  int64_t OrgId = 0;
  std::string Namespace;
  std::string Key;
};

/// Values by key, by organisation.
using Entries = std::map<int64_t, std::map<std::string, std::string>>;

/// Makes the new value of an entry from the one that it has, if it is there.
using Change = std::function<Result<std::string>(const std::optional<std::string>& value)>;

/// Small texts that survive a restart and are shared by all instances. Safe to use from any task; a database session
/// that the context carries is joined.
class KVStore {
 public:
  virtual ~KVStore() = default;

  /// An absent entry is fine.
  virtual Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key) = 0;

  virtual Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                                 std::string_view key) = 0;

  virtual Result<Entries> GetAll(const Context& ctx, int64_t orgId, std::string_view space) = 0;

  /// In no particular order. "%" and "_" in the prefix are wildcards, as in SQL.
  virtual Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                        std::string_view keyPrefix) = 0;

  /// Writes nothing when the value is there already.
  virtual Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key,
                       std::string_view value) = 0;

  /// `Set` with what `change` makes of the value. Of several changes at once, on whatever instances, none is lost: each
  /// sees what the one before it has written. So `change` may be called again.
  virtual Result<> Update(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key,
                          const Change& change) = 0;
};

/// A store as seen by one organisation in one namespace.
class NamespacedKVStore {
 public:
  NamespacedKVStore(KVStore& store, int64_t orgId, std::string space)
      : store(store), orgId(orgId), space(std::move(space)) {}

  Result<> Del(const Context& ctx, std::string_view key) const { return store.Del(ctx, orgId, space, key); }

  Result<std::optional<std::string>> Get(const Context& ctx, std::string_view key) const {
    return store.Get(ctx, orgId, space, key);
  }

  Result<Entries> GetAll(const Context& ctx) const { return store.GetAll(ctx, orgId, space); }

  Result<std::vector<Key>> Keys(const Context& ctx, std::string_view keyPrefix) const {
    return store.Keys(ctx, orgId, space, keyPrefix);
  }

  Result<> Set(const Context& ctx, std::string_view key, std::string_view value) const {
    return store.Set(ctx, orgId, space, key, value);
  }

  Result<> Update(const Context& ctx, std::string_view key, const Change& change) const {
    return store.Update(ctx, orgId, space, key, change);
  }

 private:
  KVStore& store;
  int64_t orgId;
  std::string space;
};

inline NamespacedKVStore WithNamespace(KVStore& store, int64_t orgId, std::string space) {
  return {store, orgId, std::move(space)};
}

}  // namespace lumeris::kvstore
