#pragma once

#include <memory>

#include "pkg/services/secrets/kvstore/kvstore.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::secrets::kvstore {

/// `store` behind a cache of the secrets that were found or written. What others write is seen once the entry has
/// expired. Lists and misses are not cached. A transaction goes past the cache: what it writes may be rolled back, and
/// what it reads it may write again, which would make an outdated value permanent.
std::unique_ptr<SecretsKVStore> WithCache(std::unique_ptr<SecretsKVStore> store, tasks::Clock& clock,
                                          Duration defaultExpiration, Duration cleanupInterval);

/// What `WithCache` was given. Fails for a store that it did not make.
Result<SecretsKVStore*> GetUnwrappedStoreFromCache(SecretsKVStore& store);

}  // namespace lumeris::secrets::kvstore
