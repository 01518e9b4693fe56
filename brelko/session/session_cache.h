#pragma once

// Reads that are answered from a table's cacher, and what writes do to it. The cacher holds, for each SELECT, the
// primary keys that it returned, and for each key a bean of its own: readers get copies.

#include <memory>
#include <string>

#include "brelko/engine/cacher.h"
#include "brelko/session/operation.h"

namespace lumeris::brelko {

/// The cacher that may answer the operation's statement with whole beans of that type, or null.
std::shared_ptr<Cacher> CacherForRead(const Operation& operation, const records::Type& bean);

/// Each fails with `ErrCacheFailed`, its destination untouched, when the query must be run after all.
Result<> CacheFind(Operation& operation, Cacher& cacher, const builder::Fragment& query, records::Ref rows);
Result<bool> CacheGet(Operation& operation, Cacher& cacher, const builder::Fragment& query, records::Ref bean);

/// Before a DELETE: drops the beans that it will remove, so that they are not served while it runs.
void CacheDelete(Operation& operation, const builder::Fragment& deletion);

/// After a write: drops what it has made stale. Inside a transaction this is done again at the commit, since until
/// then other sessions read, and cache, the old rows.
void ClearCacheAfterInsert(Operation& operation);
void ClearCacheAfterUpdate(Operation& operation);
void ClearCacheAfterDelete(Operation& operation);

/// Equal for equal texts with equal arguments.
std::string QueryKey(const builder::Fragment& query);

}  // namespace lumeris::brelko
