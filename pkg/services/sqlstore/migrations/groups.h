#pragma once

namespace lumeris::migrator {
class Migrator;
}

/// The groups of migrations, each the whole history of one table or of a few related ones, in a file of its own.
///
/// A group only grows at its end. Its descriptors say what a table was when it was created, so a later column is a
/// later migration and never an edit of the descriptor. Ids stay as they were shipped, misspellings included.
namespace lumeris::migrations {

// Users and authentication.
void AddUserMigrations(migrator::Migrator& mg);
void AddTempUserMigrations(migrator::Migrator& mg);
void AddUserAuthMigrations(migrator::Migrator& mg);
void AddUserAuthTokenMigrations(migrator::Migrator& mg);
void AddLoginAttemptMigrations(migrator::Migrator& mg);
void AddSessionMigration(migrator::Migrator& mg);
void AddApiKeyMigrations(migrator::Migrator& mg);

// Organisations, teams and what their members keep.
void AddOrgMigrations(migrator::Migrator& mg);
void AddTeamMigrations(migrator::Migrator& mg);
void AddPreferencesMigrations(migrator::Migrator& mg);
void AddQuotaMigration(migrator::Migrator& mg);
void AddStarMigrations(migrator::Migrator& mg);
void AddTagMigration(migrator::Migrator& mg);

// Dashboards and their companions.
void AddDashboardMigration(migrator::Migrator& mg);
void AddDashboardVersionMigration(migrator::Migrator& mg);
void AddDashboardACLMigrations(migrator::Migrator& mg);
void AddDashboardSnapshotMigrations(migrator::Migrator& mg);
void AddPublicDashboardMigration(migrator::Migrator& mg);
void AddDashboardThumbsMigrations(migrator::Migrator& mg);
void AddLibraryElementsMigrations(migrator::Migrator& mg);
void AddEntityEventsTableMigration(migrator::Migrator& mg);
void AddPlaylistMigrations(migrator::Migrator& mg);
void AddPlaylistUIDMigration(migrator::Migrator& mg);
void AddLookupIndexMigrations(migrator::Migrator& mg);
void AddShortURLMigrations(migrator::Migrator& mg);

// Data sources, legacy alerts and what is written about their data.
void AddDataSourceMigration(migrator::Migrator& mg);
void AddCorrelationsMigrations(migrator::Migrator& mg);
void AddAlertMigrations(migrator::Migrator& mg);
void AddAnnotationMig(migrator::Migrator& mg);
void AddQueryHistoryMigrations(migrator::Migrator& mg);
void AddQueryHistoryStarMigrations(migrator::Migrator& mg);
void AddCommentGroupMigrations(migrator::Migrator& mg);
void AddCommentMigrations(migrator::Migrator& mg);

// Infrastructure.
void AddAppSettingsMigration(migrator::Migrator& mg);
void AddTestDataMigrations(migrator::Migrator& mg);
void AddServerlockMigrations(migrator::Migrator& mg);
void AddCacheMigration(migrator::Migrator& mg);
void AddSecretsMigration(migrator::Migrator& mg);
void AddKVStoreMigrations(migrator::Migrator& mg);
void AddDbFileStorageMigration(migrator::Migrator& mg);

}  // namespace lumeris::migrations
