#pragma once

#include "pkg/registry/database_migrator.h"

namespace lumeris::migrations {

/// Every migration of the system, in the order in which they run. Databases store the ids: one that has been shipped
/// is never changed, used again or moved.
class OSSMigrations final : public registry::DatabaseMigrator {
 public:
  Result<> AddMigration(migrator::Migrator& mg) const override;
};

/// The table in which the migrator records its work; the first entry of any list.
void AddMigrationLogMigrations(migrator::Migrator& mg);

}  // namespace lumeris::migrations
