/*
 * Writes the InfluxQL statement for a Query and a time range. Build takes the user's raw text if
 * that is switched on and not empty, else it joins the clauses rendered from the model in the
 * order that InfluxQL expects. Either way the variables are replaced last, which also resolves the
 * $__interval that a rendered time part leaves behind for "auto".
 */
#include "pkg/tsdb/influxdb/query.h"

#include "base/regex/regex.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::influxdb {
namespace {

// The whole text must match: "/^x$/" counts, while "/x" is taken as plain text.
bool IsRegularExpression(std::string_view text) {
  static const regex::Regex betweenSlashes = regex::Regex::MustCompile("/.*/");
  return betweenSlashes.MatchesWhole(text);
}

std::string EpochMStoInfluxTime(const Time& time) {
  return text::Format("%dms", data::EpochMilliseconds(time));
}

std::string RenderTimeFilter(const backend::TimeRange& range) {
  return text::Format("time >= %s and time <= %s", EpochMStoInfluxTime(range.From), EpochMStoInfluxTime(range.To));
}

std::string RenderSelectors(const std::vector<Select>& selects) {
  return "SELECT " + text::Join(selects, ", ", [](const Select& select) {
           std::string expression;
           // Each part wraps what the ones before it gave: a field and then mean turn "" into
           // "value" and that into mean("value").
           for (const QueryPart& part : select) {
             expression = part.Render(expression);
           }
           return expression;
         });
}

std::string RenderMeasurement(const Query& query) {
  const bool hasPolicy = !query.Policy.empty() && query.Policy != "default";
  const std::string policy = hasPolicy ? text::Concat("\"", query.Policy, "\".") : "";
  const std::string& name = query.Measurement;
  return text::Format(" FROM %s%s", policy, IsRegularExpression(name) ? name : text::Concat("\"", name, "\""));
}

std::string RenderTag(const Tag& tag) {
  std::string_view comparison = tag.Operator;
  if (comparison.empty()) {
    comparison = IsRegularExpression(tag.Value) ? "=~" : "=";
  }
  // Patterns and the operands of < and > are written bare, but those of >= and <= are quoted like
  // text.
  const bool isPlain = comparison == "=~" || comparison == "!~" || comparison == "<" || comparison == ">";
  // Backslashes go first; the other way round, the one put before each quote would be doubled too.
  // C:\d'x\' becomes C:\\d\'x\\\'.
  const std::string escaped = text::ReplaceAll(text::ReplaceAll(tag.Value, "\\", "\\\\"), "'", "\\'");
  return text::Format("\"%s\" %s %s", tag.Key, comparison, isPlain ? tag.Value : text::Concat("'", escaped, "'"));
}

std::string RenderWhereClause(const std::vector<Tag>& tags) {
  std::string conditions;
  for (const Tag& tag : tags) {
    // The first tag's own Condition is never read, as nothing stands before it.
    if (!conditions.empty()) {
      conditions += text::Format(" %s ", tag.Condition.empty() ? "AND" : tag.Condition);
    }
    conditions += RenderTag(tag);
  }
  // AND binds tighter than OR, so without the parentheses, in a OR b AND time, the time range
  // would limit only b.
  switch (tags.size()) {
    case 0:
      return " WHERE ";
    case 1:
      return text::Format(" WHERE %s AND ", conditions);
    default:
      return text::Format(" WHERE (%s) AND ", conditions);
  }
}

std::string RenderGroupBy(const std::vector<QueryPart>& parts) {
  std::string clause;
  for (const QueryPart& part : parts) {
    // A fill follows the last grouping after a space, not a comma: GROUP BY time(1m), "host"
    // fill(none).
    clause += clause.empty() ? " GROUP BY " : part.Type == "fill" ? " " : ", ";
    clause += part.Render("");
  }
  return clause;
}

std::string RenderStatement(const Query& query, std::string_view timeFilter) {
  std::string statement = text::Concat(RenderSelectors(query.Selects), RenderMeasurement(query),
                                       RenderWhereClause(query.Tags), timeFilter, RenderGroupBy(query.GroupBy));
  const std::tuple<std::string_view, const std::string&, std::string_view> clauses[] = {
      {" ORDER BY time ", query.OrderByTime, ""},
      {" limit ", query.Limit, ""},
      {" slimit ", query.Slimit, ""},
      {" tz('", query.Tz, "')"},
  };
  for (const auto& [before, value, after] : clauses) {
    if (!value.empty()) {
      statement += text::Concat(before, value, after);
    }
  }
  return statement;
}

}  // namespace

std::string Query::Build(const backend::TimeRange& range) const {
  const std::string timeFilter = RenderTimeFilter(range);
  const std::string interval = intervalv2::FormatDuration(Interval);
  // The order matters: were $__interval replaced before $__interval_ms, an interval of 10s would
  // turn the latter into 10s_ms.
  const std::pair<std::string_view, std::string> variables[] = {
      {"$timeFilter", timeFilter},
      {"$interval", interval},
      {"$__interval_ms", text::ToString(Interval / 1ms)},
      {"$__interval", interval},
  };
  std::string statement = UseRawQuery && !RawQuery.empty() ? RawQuery : RenderStatement(*this, timeFilter);
  for (const auto& [variable, value] : variables) {
    statement = text::ReplaceAll(statement, variable, value);
  }
  return statement;
}

}  // namespace lumeris::influxdb
