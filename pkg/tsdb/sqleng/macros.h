#pragma once

// The macros in the SQL texts of queries, such as $__timeFilter(created). What the dialects have in common is here, and
// a back end adds its own:
//
//   Result<std::string> Interpolate(QueryJson& query, const TimeRange& range, std::string_view sql) const override {
//     return ReplaceMacros(sql, [&](const MacroCall& call) -> Result<std::string> {
//       if (call.Name == "__time") {
//         return text::Format("%s AS time", call.Arguments[0]);
//       }
//       if (call.Name == "__timeGroup" || call.Name == "__timeGroupAlias") {
//         const TimeGroup group = TRY(ReadTimeGroup(call, "'\"", "time column and interval", query));
//         ...
//       }
//       if (std::optional<std::string> common = ExpandCommonMacro(call, range, Quoted)) {
//         return std::move(*common);
//       }
//       return errors::Format("unknown macro %q", call.Name);
//     });
//   }

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/tsdb/sqleng/query_json.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::sqleng {

/// A macro as it stands in a text. It points into that text.
struct MacroCall {
  std::string_view Text;  ///< All of it: "$__timeGroup(created, 5m)".
  std::string_view Name;  ///< Without the dollar sign.
  /// Without white space around them; never none, for "()" is one empty argument.
  std::vector<std::string_view> Arguments;
};

/// Puts what `expand` returns in the place of each call, from left to right. The first failure is the result.
///
/// A list of arguments ends at the first ")", be it one inside an argument.
Result<std::string> ReplaceMacros(std::string_view sql,
                                  const std::function<Result<std::string>(const MacroCall&)>& expand);

/// The macros for the range of a query: `__timeFilter`, `__timeFrom` and `__timeTo`, for which the dialect writes a
/// time as `literal` does, and `__unixEpochFilter`, `__unixEpochNanoFilter`, `__unixEpochNanoFrom` and
/// `__unixEpochNanoTo`. Nothing for any other.
std::optional<std::string> ExpandCommonMacro(const MacroCall& call, const backend::TimeRange& range,
                                             std::string (*literal)(const Time& time));

/// What the macros take that group rows by time.
struct TimeGroup {
  std::string_view Column;
  double Seconds = 0;  ///< The length of the interval.
};

/// Reads the arguments of a macro that groups rows by time: the column, the interval, without the characters `quotes`
/// around it, and perhaps a fill value, which switches filling on in the query. With fewer than two arguments, the
/// error names the macro, without an "Alias" at its end, and what it `needs`, such as "time column and interval".
Result<TimeGroup> ReadTimeGroup(const MacroCall& call, std::string_view quotes, std::string_view needs,
                                QueryJson& query);

}  // namespace lumeris::sqleng
