/*
 * Rewrites the macros of a query into PostgreSQL expressions. `sqleng::ReplaceMacros` hands each
 * call to a lambda, which answers with the replacement or an error. The names with a PostgreSQL
 * form of their own are tried first, then those of `sqleng::ExpandCommonMacro`; a name that
 * neither takes is an error.
 */
#include "pkg/tsdb/postgres/macros.h"

#include "base/text/strings.h"
#include "pkg/tsdb/sqleng/macros.h"

namespace lumeris::postgres {
namespace {

constexpr std::string_view AsTime = " AS \"time\"";
constexpr std::string_view GroupArguments = "time column and interval and optional fill value";

std::string Quoted(const Time& time) {
  return text::Format("'%s'", time.UTC().Format(layouts::RFC3339Nano));
}

/// A comma after the call tells that it stands among the selected columns. Calls of the same text go by the first.
bool IsFollowedByComma(std::string_view sql, std::string_view call) {
  return sql.substr(sql.find(call) + call.size()).starts_with(',');
}

}  // namespace

Result<std::string> PostgresMacroEngine::Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                                     std::string_view sql) const {
  return sqleng::ReplaceMacros(sql, [&](const sqleng::MacroCall& call) -> Result<std::string> {
    const std::string_view name = call.Name;
    // Empty parentheses still give one argument, the empty text, so `$__time()` becomes ` AS
    // "time"`.
    const std::string_view column = call.Arguments[0];
    if (name == "__time") {
      return text::Concat(column, AsTime);
    }
    if (name == "__timeEpoch") {
      return text::Format("extract(epoch from %s) as \"time\"", column);
    }
    if (name == "__timeGroup" || name == "__timeGroupAlias") {
      const auto [time, seconds] = TRY(sqleng::ReadTimeGroup(call, "'", GroupArguments, query));
      // Without the extension, the epoch is rounded down to a multiple of the interval: with 5m,
      // 1600000019 / 300 is floored to 5333333, which gives 1599999900.
      std::string group = timescaledb ? text::Format("time_bucket('%.3fs',%s)", seconds, time)
                                      : text::Format("floor(extract(epoch from %s)/%v)*%v", time, seconds, seconds);
      // An alias is valid among the selected columns but not in GROUP BY, hence the look at what
      // follows the call.
      if (name == "__timeGroupAlias" || IsFollowedByComma(sql, call.Text)) {
        group += AsTime;
      }
      return group;
    }
    if (name == "__unixEpochGroup" || name == "__unixEpochGroupAlias") {
      const auto [time, seconds] = TRY(sqleng::ReadTimeGroup(call, "'", GroupArguments, query));
      // A comma after the call adds no alias here, unlike with `__timeGroup`. The parentheses keep
      // an argument such as `a + b` whole before the division.
      return text::Format("floor((%s)/%v)*%v%s", time, seconds, seconds, name == "__unixEpochGroupAlias" ? AsTime : "");
    }
    if (std::optional<std::string> common = sqleng::ExpandCommonMacro(call, range, Quoted)) {
      return std::move(*common);
    }
    return errors::Format("unknown macro %q", name);
  });
}

}  // namespace lumeris::postgres
