#pragma once

#include <string_view>

#include "base/context/context.h"
#include "base/records/records.h"
#include "pkg/registry/registry.h"

namespace lumeris::remotecache {

inline constexpr errors::Named ErrCacheItemNotFound{"cache item not found"};
inline constexpr errors::Named ErrInvalidRemoteCacheName{"invalid remote cache name"};

/// The cache that all instances of the server share: in the database, in Redis or in memcached. Safe to use from any
/// thread. `Run` removes what has expired, where the back end does not do that itself.
///
/// A value is anything described: a number, a text, bytes, a record. Its DESCRIBE is all the registration that a record
/// needs. It is stored with the name of its type and with all its fields, whatever their tags say.
///
///     TRY(cache.Set(ctx, key, token, 15s));
///     const Result<UserToken> cached = cache.Get<UserToken>(ctx, key);
class RemoteCache : public registry::BackgroundService {
 public:
  /// `ErrCacheItemNotFound` when the entry is missing or has expired. Any other error means that the back end failed,
  /// or that the entry is no `Value`.
  template <class Value>
  Result<Value> Get(const Context& ctx, std::string_view key) {
    Value value{};
    TRY(Load(ctx, key, records::Ref::To(value)));
    return value;
  }

  /// An `expire` of 0 is 24 hours. The database writes through a connection of its own: don't call this inside a
  /// transaction.
  template <class Value>
  Result<> Set(const Context& ctx, std::string_view key, const Value& value, Duration expire) {
    return Store(ctx, key, records::ConstRef::To(value), expire);
  }

  /// A missing entry is fine, except to memcached.
  virtual Result<> Delete(const Context& ctx, std::string_view key) = 0;

 private:
  virtual Result<> Load(const Context& ctx, std::string_view key, records::Ref value) = 0;
  virtual Result<> Store(const Context& ctx, std::string_view key, records::ConstRef value, Duration expire) = 0;
};

}  // namespace lumeris::remotecache
