#pragma once

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/migrator/schema.h"

/// What the three dialects share among themselves. Everybody else calls `NewDialect`.
namespace lumeris::migrator {

std::unique_ptr<Dialect> NewMysqlDialect(std::string dataSource);
std::unique_ptr<Dialect> NewPostgresDialect(std::string dataSource);
std::unique_ptr<Dialect> NewSQLite3Dialect();

inline bool IsOneOf(const ColumnType& type, std::initializer_list<ColumnType> words) {
  return std::ranges::any_of(words, [&](const ColumnType& word) { return type.Is(word); });
}

/// The word with the lengths of `lengths`, if it has any: "DECIMAL(10,2)".
std::string WithLengths(const ColumnType& word, const ColumnType& lengths);

/// The number, in decimal, on which all instances that share a database lock. It must never change.
std::string LockID(std::string_view databaseName);

/// Runs a query that returns one truth value; anything but true gives `refusal`.
Result<> RequireTrue(brelko::Session& session, std::string_view query, const sql::Values& args, const Error& refusal);

}  // namespace lumeris::migrator
