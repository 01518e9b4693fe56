#pragma once

#include <memory>

#include "pkg/services/secrets/store.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::secrets::database {

/// The store in the table data_keys.
std::unique_ptr<Store> ProvideSecretsStore(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::secrets::database
