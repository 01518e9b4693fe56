/*
 * Builds the cleaner of annotations, which keeps references: database and clock must outlive it.
 */
#pragma once

#include <memory>

#include "pkg/services/annotations/cleaner.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::annotations {

std::unique_ptr<Cleaner> ProvideCleanupService(db::DB& db, const tasks::Clock& clock);

}  // namespace lumeris::annotations
