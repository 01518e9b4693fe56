#pragma once

#include "pkg/registry/database_migrator.h"
#include "pkg/services/sqlstore/migrations/ualert/registration.h"

namespace lumeris::migrations {

/// Every migration of the system, in the order in which they run. Databases store the ids: one that has been shipped
/// is never changed, used again or moved.
class OSSMigrations final : public registry::DatabaseMigrator {
 public:
  /// The upgrade to unified alerting makes contact points, and no service exists yet that could check them.
  explicit OSSMigrations(ualert::ContactPointFactories contactPoints) : contactPoints(contactPoints) {}

  Result<> AddMigration(migrator::Migrator& mg) const override;

 private:
  ualert::ContactPointFactories contactPoints;
};

/// The table in which the migrator records its work; the first entry of any list.
void AddMigrationLogMigrations(migrator::Migrator& mg);

}  // namespace lumeris::migrations
