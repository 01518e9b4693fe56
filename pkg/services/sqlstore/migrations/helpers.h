#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "pkg/services/sqlstore/migrator/migrator.h"

/// Families of migrations under generated ids. The suffix is free text and becomes part of the ids as it is.
namespace lumeris::migrations {

/// "drop index <name> - <suffix>" for each index of the table.
void AddDropAllIndicesMigrations(migrator::Migrator& mg, std::string_view versionSuffix, const migrator::Table& table);

/// "create index <name> - <suffix>" for each index of the table.
void AddTableIndicesMigrations(migrator::Migrator& mg, std::string_view versionSuffix, const migrator::Table& table);

/// "Rename table <old> to <new> - <suffix>".
void AddTableRenameMigration(migrator::Migrator& mg, const std::string& oldName, const std::string& newName,
                             std::string_view versionSuffix);

/// Moves the table aside, creates its shape number `version` with the indexes, copies the rows and drops the old one.
void AddTableReplaceMigrations(migrator::Migrator& mg, const migrator::Table& from, const migrator::Table& to,
                               int64_t version, const std::vector<migrator::CopiedColumn>& columns);

}  // namespace lumeris::migrations
