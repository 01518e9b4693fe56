#pragma once

#include <memory>

#include "pkg/infra/kvstore/kvstore.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::kvstore {

/// The store in the table kv_store.
std::unique_ptr<KVStore> ProvideService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::kvstore
