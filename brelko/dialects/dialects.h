#pragma once

#include <memory>
#include <string_view>

#include "base/errors/result.h"
#include "brelko/dialect.h"

/// The built-in dialects and data-source parsers. Programs reach them through brelko/registry.h.
namespace lumeris::brelko::dialects {

std::unique_ptr<Dialect> NewSQLite();
std::unique_ptr<Dialect> NewMySQL();
std::unique_ptr<Dialect> NewPostgres();
std::unique_ptr<Dialect> NewMSSQL();
std::unique_ptr<Dialect> NewOracle();

/// file:path?options
Result<Uri> ParseSQLite(std::string_view dataSourceName);
/// user:password@network(address)/database?options
Result<Uri> ParseMySQL(std::string_view dataSourceName);
/// protocol:address,option=value*database/user/password
Result<Uri> ParseMyMySQL(std::string_view dataSourceName);
/// A postgres:// URL, or key=value options separated by spaces.
Result<Uri> ParsePostgres(std::string_view dataSourceName);
/// What `ParsePostgres` reads, behind an optional preamble of nine bytes that begins with a zero byte.
Result<Uri> ParsePgx(std::string_view dataSourceName);
/// A sqlserver:// URL, or key=value options separated by semicolons.
Result<Uri> ParseODBC(std::string_view dataSourceName);
/// user/password@network/database
Result<Uri> ParseOci8(std::string_view dataSourceName);
/// user:password@network(address)/database?options
Result<Uri> ParseGoracle(std::string_view dataSourceName);

}  // namespace lumeris::brelko::dialects
