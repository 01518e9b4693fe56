#pragma once

#include <string_view>

/// The words that each database reserves, in upper case.
namespace lumeris::brelko::dialects {

bool IsSQLiteReserved(std::string_view name);
bool IsMySQLReserved(std::string_view name);
bool IsPostgresReserved(std::string_view name);
bool IsMSSQLReserved(std::string_view name);
bool IsOracleReserved(std::string_view name);

}  // namespace lumeris::brelko::dialects
