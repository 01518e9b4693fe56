#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::backend {

struct TimeRange {
  Time From;
  Time To;

  /// Negative when it runs backwards; the longest span there is when it does not fit.
  lumeris::Duration Duration() const { return To - From; }
};

struct DataQuery {
  std::string RefID;  ///< The key of its answer.
  std::string QueryType;
  int64_t MaxDataPoints = 0;
  Duration Interval{};  ///< Suggested between two points.
  backend::TimeRange TimeRange;
  std::string JSON;  ///< The query's own model, as the caller sent it.
};

struct QueryDataRequest {
  backend::PluginContext PluginContext;
  std::map<std::string, std::string> Headers;  ///< The caller's headers that are forwarded.
  std::vector<DataQuery> Queries;              ///< In the caller's order.
};

/// The answer to one query. It may have both frames and an error.
struct DataResponse {
  /// Browsers are shown whether the list is absent or empty.
  std::optional<data::Frames> Frames;
  std::optional<lumeris::Error> Error;

  /// {"error":"...","frames":[...]}, with the members that are present. Fails like `QueryDataResponse`.
  Result<std::string> MarshalJSON() const;
  Result<> WriteJSON(json::Writer& writer) const;
  bool IsZero() const { return !Frames && !Error; }
};
RECORD(DataResponse);

/// By the `RefID` of their queries.
using Responses = std::map<std::string, DataResponse>;

struct QueryDataResponse {
  backend::Responses Responses;

  /// {"results":{"A":{...}}}: the body that browsers get. Of several frames that cannot be written, the last one's
  /// error is the result. A writer with a sink needs little memory however many rows there are.
  Result<std::string> MarshalJSON() const;
  Result<> WriteJSON(json::Writer& writer) const;

  /// "results" replaces the responses; an empty list of frames reads as an absent one. After an error the record is not
  /// to be used.
  Result<> UnmarshalJSON(std::string_view text);
  Result<> ReadJSON(json::Reader& reader);

  bool IsZero() const { return Responses.empty(); }
};
RECORD(QueryDataResponse);

class QueryDataHandler {
 public:
  virtual ~QueryDataHandler() = default;

  /// A query that fails says so in its own response. An error fails all queries of the request.
  virtual Result<QueryDataResponse> QueryData(const Context& ctx, const QueryDataRequest& request) = 0;
};

/// A function as a handler.
class QueryDataHandlerFunc final : public QueryDataHandler {
 public:
  using Function = std::function<Result<QueryDataResponse>(const Context&, const QueryDataRequest&)>;

  explicit QueryDataHandlerFunc(Function function) : function(std::move(function)) {}

  Result<QueryDataResponse> QueryData(const Context& ctx, const QueryDataRequest& request) override {
    return function(ctx, request);
  }

 private:
  Function function;
};

}  // namespace lumeris::backend
