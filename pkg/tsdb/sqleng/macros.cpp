/*
 * Finds macro calls in SQL texts and writes SQL in their place. `ReplaceMacros` does the scanning
 * and leaves the meaning of a call to its callback, which can try `ExpandCommonMacro` and use
 * `ReadTimeGroup` for macros that group by time. Calls are views into the SQL text, so that text
 * must outlive them.
 */
#include "pkg/tsdb/sqleng/macros.h"

#include "base/regex/regex.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/gtime/gtime.h"

namespace lumeris::sqleng {
namespace {

/// Since 1970. Beyond the year 2262 or before 1678 it is the most or the least that there is.
int64_t Nanoseconds(const Time& time) {
  return (time - Time::FromUnix(0)).count();
}

}  // namespace

Result<std::string> ReplaceMacros(std::string_view sql,
                                  const std::function<Result<std::string>(const MacroCall&)>& expand) {
  // A name without parentheses, such as a bare $__timeFrom, doesn't match and stays in the text as
  // it is.
  static const auto pattern = regex::Regex::MustCompile(R"(\$([_a-zA-Z0-9]+)\(([^\)]*)\))");
  std::string expanded;
  size_t end = 0;
  for (const regex::Match& match : pattern.FindAll(sql)) {
    MacroCall call{.Text = match[0], .Name = match[1], .Arguments = text::SplitViews(match[2], ",")};
    for (std::string_view& argument : call.Arguments) {
      argument = text::TrimSpace(argument);
    }
    // Copies what stands between the last call and this one. `end` counts in the source text, so
    // what `expand` returns is never searched for macros itself.
    expanded += sql.substr(end, match.Begin() - end);
    expanded += TRY(expand(call));
    end = match.End();
  }
  expanded += sql.substr(end);
  return expanded;
}

std::optional<std::string> ExpandCommonMacro(const MacroCall& call, const backend::TimeRange& range,
                                             std::string (*literal)(const Time& time)) {
  // Argument 0 is there even for "()". With the column created and a range from 5 s to 35 s,
  // `__unixEpochFilter` gives "created >= 5 AND created <= 35".
  const auto filter = [&](int64_t from, int64_t to) {
    return text::Format("%s >= %d AND %s <= %d", call.Arguments[0], from, call.Arguments[0], to);
  };
  if (call.Name == "__timeFilter") {
    return text::Format("%s BETWEEN %s AND %s", call.Arguments[0], literal(range.From), literal(range.To));
  }
  if (call.Name == "__timeFrom") {
    return literal(range.From);
  }
  if (call.Name == "__timeTo") {
    return literal(range.To);
  }
  if (call.Name == "__unixEpochFilter") {
    return filter(range.From.Unix(), range.To.Unix());
  }
  if (call.Name == "__unixEpochNanoFilter") {
    return filter(Nanoseconds(range.From), Nanoseconds(range.To));
  }
  if (call.Name == "__unixEpochNanoFrom") {
    return text::Format("%d", Nanoseconds(range.From));
  }
  if (call.Name == "__unixEpochNanoTo") {
    return text::Format("%d", Nanoseconds(range.To));
  }
  return std::nullopt;
}

Result<TimeGroup> ReadTimeGroup(const MacroCall& call, std::string_view quotes, std::string_view needs,
                                QueryJson& query) {
  if (call.Arguments.size() < 2) {
    return errors::Format("macro %v needs %s", text::TrimSuffix(call.Name, "Alias"), needs);
  }
  // The quotes go before parsing: '5m' is read as 5m, which gives 300 seconds below.
  const Duration interval =
      TRY_OR(backend::gtime::ParseInterval(text::Trim(call.Arguments[1], quotes), tasks::Clock::System().Now()),
             errors::Format("error parsing interval %v", call.Arguments[1]));
  if (call.Arguments.size() == 3) {
    TRY(SetupFillmode(query, interval, call.Arguments[2]));
  }
  // `Column` still points into the SQL text. Counting in `double` keeps parts of a second: 500 ms
  // become 0.5.
  return TimeGroup{call.Arguments[0], std::chrono::duration<double>(interval).count()};
}

}  // namespace lumeris::sqleng
