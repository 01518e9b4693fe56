/*
 * Rewrites the macros in a query as MySQL expressions. Each query is first searched for requests
 * about the account, and a match ends the work before any macro is read. Then each macro call is
 * tried against MySQL's own forms and, failing those, against the ones common to all SQL sources.
 */
#include "pkg/tsdb/mysql/macros.h"

#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "pkg/tsdb/sqleng/macros.h"

namespace lumeris::mysql {
namespace {

constexpr std::string_view AsTime = " AS \"time\"";

// A function counts only between separators, so "user_id" and "t.user" pass. Line breaks count as
// well.
bool AsksForAccount(std::string_view sql) {
  static const auto pattern = regex::Regex::MustCompile(
      R"re((?im)([\s]*show[\s]+grants|[\s,]session_user\([^\)]*\)|[\s,]current_user(\([^\)]*\))?|)re"
      R"re([\s,]system_user\([^\)]*\)|[\s,]user\([^\)]*\))([\s,;]|$))re");
  return pattern.Matches(sql);
}

std::string FromUnixTime(const Time& time) {
  return text::Format("FROM_UNIXTIME(%d)", time.Unix());
}

}  // namespace

Result<std::string> MySQLMacroEngine::Interpolate(sqleng::QueryJson& query, const backend::TimeRange& range,
                                                  std::string_view sql) const {
  if (AsksForAccount(sql)) {
    logger.Error("show grants, session_user(), current_user(), system_user() or user() not allowed in query");
    return errors::New("invalid query - inspect Ardentix lumeris server log for details");
  }
  return sqleng::ReplaceMacros(sql, [&](const sqleng::MacroCall& call) -> Result<std::string> {
    const std::string_view name = call.Name;
    // Present even for a call without arguments: `$__time()` gives UNIX_TIMESTAMP().
    const std::string_view column = call.Arguments[0];
    if (name == "__time" || name == "__timeEpoch") {
      return text::Format("UNIX_TIMESTAMP(%s) as time_sec", column);
    }
    // A start of -60 becomes an interval of -60 seconds added to time 0. Later starts fall through
    // to the common macro.
    if (name == "__timeFilter" && range.From.Unix() < 0) {
      // FROM_UNIXTIME returns NULL for a time before 1970.
      return text::Format("%s BETWEEN DATE_ADD(FROM_UNIXTIME(0), INTERVAL %d SECOND) AND %s", column, range.From.Unix(),
                          FromUnixTime(range.To));
    }
    if (name == "__timeGroup" || name == "__timeGroupAlias") {
      const auto [time, seconds] = TRY(sqleng::ReadTimeGroup(call, "'\"", "time column and interval", query));
      return text::Format("UNIX_TIMESTAMP(%s) DIV %.0f * %.0f%s", time, seconds, seconds,
                          name == "__timeGroupAlias" ? AsTime : "");
    }
    if (name == "__unixEpochGroup" || name == "__unixEpochGroupAlias") {
      const auto [time, seconds] =
          TRY(sqleng::ReadTimeGroup(call, "'", "time column and interval and optional fill value", query));
      // Fractions are kept here: 1500ms gives "DIV 1.5 * 1.5".
      return text::Format("%s DIV %v * %v%s", time, seconds, seconds, name == "__unixEpochGroupAlias" ? AsTime : "");
    }
    if (std::optional<std::string> common = sqleng::ExpandCommonMacro(call, range, FromUnixTime)) {
      return std::move(*common);
    }
    return errors::Format("unknown macro %v", name);
  });
}

}  // namespace lumeris::mysql
