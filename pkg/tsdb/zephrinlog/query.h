#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::zephrinlog {

/// A query as the browser stores it in panels and sends it along with a stream.
struct QueryJSONModel {
  std::string QueryType;  ///< "range" or "instant"; empty means "range".
  std::string Expr;
  std::string Direction;  ///< "forward" or "backward"; empty means "backward".
  std::string LegendFormat;
  std::string Interval;    ///< The browser's own, and so is the next.
  int64_t IntervalMS = 0;  ///< What counts is the interval beside the model.
  int64_t Resolution = 0;  ///< Multiplies the step: 1 to 5 or 10. Anything else counts as 1.
  int64_t MaxLines = 0;
  bool VolumeQuery = false;
};
RECORD(QueryJSONModel);

enum class QueryType : uint8_t { Range, Instant };
enum class Direction : uint8_t { Forward, Backward };

std::string_view String(Direction direction);

/// What is asked of the log database.
struct ZephrinlogQuery {
  std::string Expr;
  zephrinlog::QueryType QueryType = QueryType::Range;
  zephrinlog::Direction Direction = Direction::Backward;
  Duration Step{};  ///< Whole milliseconds.
  int64_t MaxLines = 0;
  std::string LegendFormat;
  Time Start;
  Time End;
  std::string RefID;
  bool VolumeQuery = false;  ///< For the histogram above the log lines.
};

/// One for each query of the request, or the first failure.
Result<std::vector<ZephrinlogQuery>> ParseQuery(const backend::QueryDataRequest& request);

/// Fills in `$__interval`, `$__range` and their like.
std::string InterpolateVariables(std::string_view expr, Duration interval, Duration timeRange);

}  // namespace lumeris::zephrinlog
