#pragma once

#include <memory>

#include "pkg/infra/log/log.h"
#include "pkg/services/secrets/kvstore/kvstore.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::secrets {
class Service;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::secrets::kvstore {

/// The store in the table "secrets". It remembers what it has decrypted for as long as the row stays the same.
std::unique_ptr<SecretsKVStore> NewSQLSecretsKVStore(db::DB& db, Service& secrets, const tasks::Clock& clock,
                                                     log::Logger logger);

}  // namespace lumeris::secrets::kvstore
