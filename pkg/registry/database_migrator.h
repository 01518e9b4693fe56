#pragma once

#include "base/errors/result.h"

namespace lumeris::migrator {
class Migrator;
}

namespace lumeris::registry {

/// The list of the system's migrations, which the wiring hands to the SQL store.
class DatabaseMigrator {
 public:
  virtual ~DatabaseMigrator() = default;

  /// Registers all of them, in their order. It may read the migrator's settings and log, and changes nothing.
  virtual Result<> AddMigration(migrator::Migrator& migrator) const = 0;
};

}  // namespace lumeris::registry
