#include "pkg/services/sqlstore/migrations/groups.h"
#include "pkg/services/sqlstore/migrations/helpers.h"

namespace lumeris::migrations {

using namespace migrator;

/// For look-ups that would otherwise read a whole table, and on MySQL lock it too.
void AddLookupIndexMigrations(Migrator& mg) {
  mg.AddMigration("Add index for playlist_id on playlist_item table",
                  AddIndexMigration({.Name = "playlist_item"}, PlainIndex({"playlist_id"})));
  mg.AddMigration("Add index for connection_id on library_element_connection table",
                  AddIndexMigration({.Name = "library_element_connection"}, PlainIndex({"connection_id"})));
  mg.AddMigration("Add index for role_id_scope on permission table",
                  AddIndexMigration({.Name = "permission"}, PlainIndex({"role_id", "scope"})));
  mg.AddMigration("Add index for user_id_org_id on team_member table",
                  AddIndexMigration({.Name = "team_member"}, PlainIndex({"user_id", "org_id"})));
  mg.AddMigration("Add index for scope on permission table",
                  AddIndexMigration({.Name = "permission"}, PlainIndex({"scope"})));
  // Not the namespace and type too: older MySQL tables have no room for them in an index.
  mg.AddMigration("Add index for org_id on secrets table",
                  AddIndexMigration({.Name = "secrets"}, PlainIndex({"org_id"})));
  mg.AddMigration("Add index for org_id_user_id on preferences table",
                  AddIndexMigration({.Name = "preferences"}, PlainIndex({"org_id", "user_id"})));
}

}  // namespace lumeris::migrations
