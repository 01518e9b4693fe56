#pragma once

namespace lumeris::migrator {
class Migrator;
}

namespace lumeris::migrations::accesscontrol {

/// The tables of roles, of their permissions and of their assignments to users, teams and basic roles.
void AddMigration(migrator::Migrator& mg);

}  // namespace lumeris::migrations::accesscontrol
