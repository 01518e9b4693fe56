/*
 * Turns the JSON model of a panel's query into a Query, whose Build can then write the statement.
 * Plain texts are read leniently and fall back to a default, while tags and query parts are
 * strict: the first bad one ends the parse with its error. Lists that are missing, null or no
 * arrays count as empty, so even the model [] parses.
 */
#include <algorithm>

#include "base/json/reader.h"
#include "base/text/numbers.h"
#include "pkg/tsdb/influxdb/query.h"

namespace lumeris::influxdb {
namespace {

// Any value that is no string gives the fallback, so "limit": 10 is dropped, but an empty string
// is kept as it is.
std::string TextOr(const json::Value& value, std::string_view fallback) {
  return std::string(value.AsString().value_or(fallback));
}

Result<std::string> RequiredText(const json::Value& value) {
  if (!value.IsString()) {
    return errors::New("type assertion to string failed");
  }
  return std::string(*value.AsString());
}

// Integers become text, 95 giving "95"; a fraction such as 1.5 fails in ParseInt, and a boolean or
// null is refused below.
Result<std::string> ParseParameter(const json::Value& parameter) {
  if (parameter.IsNumber()) {
    return text::FormatInt(TRY(text::ParseInt(parameter.NumberText())));
  }
  if (!parameter.IsString()) {
    return errors::New("invalid value type");
  }
  return std::string(*parameter.AsString());
}

Result<QueryPart> ParseQueryPart(const json::Value& part) {
  std::string type = TRY(RequiredText(part["type"]));
  std::vector<std::string> params;
  for (const json::Value& parameter : part["params"].Items()) {
    params.push_back(TRY(ParseParameter(parameter)));
  }
  return NewQueryPart(std::move(type), std::move(params));
}

Result<std::vector<QueryPart>> ParseQueryParts(const json::Value& list) {
  std::vector<QueryPart> parts;
  for (const json::Value& part : list.Items()) {
    parts.push_back(TRY(ParseQueryPart(part)));
  }
  return parts;
}

Result<std::vector<Tag>> ParseTags(const json::Value& list) {
  std::vector<Tag> tags;
  for (const json::Value& item : list.Items()) {
    Tag& tag = tags.emplace_back();
    tag.Key = TRY(RequiredText(item["key"]));
    tag.Value = TRY(RequiredText(item["value"]));
    tag.Operator = TextOr(item["operator"], "");
    tag.Condition = TextOr(item["condition"], "");
  }
  return tags;
}

}  // namespace

Result<Query> InfluxdbQueryParser::Parse(const backend::DataQuery& query) {
  const Result<json::Value> read = json::Parse(query.JSON);
  if (!read) {
    return errors::New("couldn't unmarshal query");
  }
  const json::Value& model = *read;
  Query parsed;
  parsed.Measurement = TextOr(model["measurement"], "");
  parsed.Policy = TextOr(model["policy"], "default");
  parsed.RawQuery = TextOr(model["query"], "");
  parsed.UseRawQuery = model["rawQuery"].AsBool().value_or(false);
  parsed.Alias = TextOr(model["alias"], "");
  parsed.Tz = TextOr(model["tz"], "");
  parsed.Limit = TextOr(model["limit"], "");
  parsed.Slimit = TextOr(model["slimit"], "");
  parsed.OrderByTime = TextOr(model["orderByTime"], "");
  parsed.Tags = TRY(ParseTags(model["tags"]));
  parsed.GroupBy = TRY(ParseQueryParts(model["groupBy"]));
  for (const json::Value& select : model["select"].Items()) {
    parsed.Selects.push_back(TRY(ParseQueryParts(select)));
  }
  // Build prints this interval and divides it by 1ms, so 500us or a negative one is raised to 1ms
  // rather than giving 0 or less.
  parsed.Interval = std::max<Duration>(query.Interval, 1ms);
  return parsed;
}

}  // namespace lumeris::influxdb
