#pragma once

#include <string>
#include <string_view>

#include "base/time/duration.h"

namespace lumeris::brelko {

/// The database types that have a dialect.
namespace dbtype {
inline constexpr std::string_view SQLite = "sqlite3";
inline constexpr std::string_view MySQL = "mysql";
inline constexpr std::string_view Postgres = "postgres";
inline constexpr std::string_view MSSQL = "mssql";
inline constexpr std::string_view Oracle = "oracle";
}  // namespace dbtype

/// What a parser reads out of a data-source string. Each fills only what its dialect needs.
struct Uri {
  std::string DbType;
  std::string Proto;
  std::string Host;
  std::string Port;
  std::string DbName;
  std::string User;
  std::string Passwd;
  std::string Charset;
  std::string Laddr;
  std::string Raddr;
  Duration Timeout{};
  std::string Schema;
};

}  // namespace lumeris::brelko
