/*
 * Finds data sources by id or uid for a signed-in user, first in the local cache and then in the
 * SQL store. A record read from the store is cached under both of its keys, so that a lookup by
 * the one also serves later lookups by the other. Skipping the cache only skips the lookup: the
 * fresh record still replaces the cached ones.
 */
#include "pkg/services/datasources/service/cache.h"

#include "base/localcache/cache.h"
#include "pkg/services/datasources/service/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::datasources::service {
namespace {

// The key lacks the organisation: id 7 gives "ds-7" for everybody. Cached() therefore has to
// compare organisations.
std::string IDKey(int64_t id) {
  return text::Format("ds-%d", id);
}

// Organisation 1 and uid "a-b" give "ds-orgid-uid-1-a-b". The number comes first and ends at a
// dash, so dashes in a uid can't make two pairs share a key.
std::string UIDKey(int64_t orgID, std::string_view uid) {
  return text::Format("ds-orgid-uid-%d-%s", orgID, uid);
}

class CacheServiceImpl final : public CacheService {
 public:
  CacheServiceImpl(SqlStore store, localcache::CacheService& cache, Duration cacheTTL)
      : store(std::move(store)), cache(cache), cacheTTL(cacheTTL) {}

  Result<DataSourcePtr> GetDatasource(const Context& ctx, int64_t id, const user::SignedInUser& user,
                                      bool skipCache) override {
    // A record of another organisation counts as a miss. The store is then asked with the user's
    // own organisation.
    if (DataSourcePtr cached = Cached(IDKey(id), user, skipCache)) {
      return cached;
    }
    logger.FromContext(ctx).Debug("Querying for data source via SQL store", "id", id, "orgId", user.OrgID);
    DataSourcePtr found = TRY(Read(ctx, {.Id = id, .OrgId = user.OrgID}));
    // Records without a uid would all share one key within their organisation.
    if (!found->Uid.empty()) {
      cache.Set(UIDKey(found->OrgId, found->Uid), found, 5s);
    }
    cache.Set(IDKey(id), found, cacheTTL);
    return found;
  }

  Result<DataSourcePtr> GetDatasourceByUID(const Context& ctx, std::string_view uid, const user::SignedInUser& user,
                                           bool skipCache) override {
    // Checked before the key is built, so that neither the cache nor the store is asked with half
    // an identifier.
    if (uid.empty()) {
      return errors::New("can not get data source by uid, uid is empty");
    }
    if (user.OrgID == 0) {
      return errors::New("can not get data source by uid, orgId is missing");
    }
    const std::string key = UIDKey(user.OrgID, uid);
    if (DataSourcePtr cached = Cached(key, user, skipCache)) {
      return cached;
    }
    logger.FromContext(ctx).Debug("Querying for data source via SQL store", "uid", uid, "orgId", user.OrgID);
    DataSourcePtr found = TRY(Read(ctx, {.Uid = std::string(uid), .OrgId = user.OrgID}));
    cache.Set(key, found, cacheTTL);
    cache.Set(IDKey(found->Id), found, cacheTTL);
    return found;
  }

 private:
  /// Null when there is nothing that this user may see.
  DataSourcePtr Cached(std::string_view key, const user::SignedInUser& user, bool skipCache) const {
    // A missing entry becomes null, like a skipped lookup. A record of organisation 2 is null for
    // a user of organisation 1, even though the key matched.
    const DataSourcePtr cached = skipCache ? nullptr : cache.Get<DataSourcePtr>(key).value_or(nullptr);
    return cached && cached->OrgId == user.OrgID ? cached : nullptr;
  }

  // A failure leaves through TRY before anything is cached, so a data source that wasn't found is
  // looked up again next time.
  Result<DataSourcePtr> Read(const Context& ctx, const GetDataSourceQuery& query) const {
    return std::make_shared<const DataSource>(TRY(store.GetDataSource(ctx, query)));
  }

  const SqlStore store;
  // Not owned: the cache must outlive this service.
  localcache::CacheService& cache;
  const Duration cacheTTL;
  const log::Logger logger = log::New("datasources");
};

}  // namespace

std::unique_ptr<CacheService> ProvideCacheService(db::DB& db, localcache::CacheService& cache,
                                                  const tasks::Clock& clock, metrics::Catalogue& metrics,
                                                  Duration cacheTTL) {
  return std::make_unique<CacheServiceImpl>(SqlStore(db, clock, metrics), cache, cacheTTL);
}

}  // namespace lumeris::datasources::service
