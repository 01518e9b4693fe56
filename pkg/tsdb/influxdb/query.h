#pragma once

#include <string>
#include <vector>

#include "pkg/tsdb/influxdb/query_part.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::influxdb {

/// A condition on a tag.
struct Tag {
  std::string Key;
  std::string Operator;  ///< Empty: "=~" for a value between slashes, else "=".
  std::string Value;
  std::string Condition;  ///< What joins it to the tag before: "OR", or "AND" when empty.
};

/// The parts that make up one column's expression, from the inside out.
using Select = std::vector<QueryPart>;

/// An InfluxQL query: a text that the user wrote, or what he put together in the editor.
struct Query {
  std::string Measurement;
  std::string Policy;  ///< The retention policy.
  std::vector<Tag> Tags;
  std::vector<QueryPart> GroupBy;
  std::vector<Select> Selects;
  std::string RawQuery;  ///< The user's text; once the query is sent, its statement.
  bool UseRawQuery = false;
  std::string Alias;  ///< The pattern of the frames' names.
  Duration Interval{};
  std::string Tz;
  std::string Limit;
  std::string Slimit;
  std::string OrderByTime;
  std::string RefID;

  /// The statement, for data of that time range. Names go into it as they are: the editor has escaped them.
  std::string Build(const backend::TimeRange& range) const;
};

struct InfluxdbQueryParser {
  /// Reads the model that the browser stores in panels. `RefID` stays empty.
  static Result<Query> Parse(const backend::DataQuery& query);
};

}  // namespace lumeris::influxdb
