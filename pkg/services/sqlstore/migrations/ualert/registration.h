#pragma once

#include <memory>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::alertmanager::notify {
class Notifier;
}
namespace lumeris::migrator {
class Migrator;
}
namespace lumeris::ngalert::channels {
struct FactoryConfig;
}

/// The data migrations of unified alerting. Which of them are registered depends on whether it is switched on, and on
/// the migration log; those that read the log fail when they cannot.
namespace lumeris::ualert {

/// Builds a contact point, or fails for settings that its kind doesn't accept.
using ContactPointFactory =
    Result<std::unique_ptr<alertmanager::notify::Notifier>> (*)(const ngalert::channels::FactoryConfig& parts);

/// The factory of a kind, in any letter case; null if there is no such kind.
using ContactPointFactories = ContactPointFactory (*)(std::string_view type);

/// The upgrade from legacy alerting or, once that is logged and unified alerting is switched off, its roll-back. The
/// roll-back deletes rules, so without force_migration this fails instead. Each of the two takes the other out of the
/// log, which lets them alternate. The upgrade checks the contact points that it makes with the factories.
Result<> AddDashAlertMigration(migrator::Migrator& mg, ContactPointFactories factories);

/// The second pass of the upgrade, for configurations that belong to no organisation.
Result<> RerunDashAlertMigration(migrator::Migrator& mg);

/// Links rules to their panels. Switching unified alerting off takes it out of the log, so it follows each upgrade.
Result<> AddDashboardUIDPanelIDMigration(migrator::Migrator& mg);

void CreateDefaultFoldersForAlertingMigration(migrator::Migrator& mg);
void UpdateRuleGroupIndexMigration(migrator::Migrator& mg);

}  // namespace lumeris::ualert
