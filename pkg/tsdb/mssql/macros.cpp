/*
 * Replaces the macros in a query's text with SQL Server expressions, one call at a time. The names
 * special to this engine are tried first, then those shared by the SQL engines, and a name that
 * neither knows fails the query.
 */
#include "pkg/tsdb/mssql/macros.h"

#include "pkg/tsdb/sqleng/macros.h"

namespace lumeris::mssql {
namespace {

constexpr std::string_view AsTime = " AS [time]";

// Fractions of a second are dropped, and the time is written in UTC.
std::string Quoted(const Time& time) {
  return text::Format("'%s'", time.UTC().Format(layouts::RFC3339));
}

}  // namespace

Result<std::string> MSSQLMacroEngine::Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                                  std::string_view sql) const {
  return sqleng::ReplaceMacros(sql, [&](const sqleng::MacroCall& call) -> Result<std::string> {
    const std::string_view name = call.Name;
    // Needs a first argument even for empty brackets: `$__time()` expands with an empty column.
    const std::string_view column = call.Arguments[0];
    if (name == "__time") {
      return text::Format("%s AS time", column);
    }
    if (name == "__timeEpoch") {
      return text::Format("DATEDIFF(second, '1970-01-01', %s) AS time", column);
    }
    if (name == "__timeGroup" || name == "__timeGroupAlias") {
      const auto [time, seconds] = TRY(sqleng::ReadTimeGroup(call, "'\"", "time column and interval", query));
      // `%.0f` writes twelve days as 1036800, whereas `%v` below gives 1.0368e+06 but keeps half a
      // second as 0.5.
      return text::Format("FLOOR(DATEDIFF(second, '1970-01-01', %s)/%.0f)*%.0f%s", time, seconds, seconds,
                          name == "__timeGroupAlias" ? AsTime : "");
    }
    if (name == "__unixEpochGroup" || name == "__unixEpochGroupAlias") {
      const auto [time, seconds] =
          TRY(sqleng::ReadTimeGroup(call, "'", "time column and interval and optional fill value", query));
      return text::Format("FLOOR(%s/%v)*%v%s", time, seconds, seconds, name == "__unixEpochGroupAlias" ? AsTime : "");
    }
    if (std::optional<std::string> common = sqleng::ExpandCommonMacro(call, range, Quoted)) {
      return std::move(*common);
    }
    return errors::Format("unknown macro %q", name);
  });
}

}  // namespace lumeris::mssql
