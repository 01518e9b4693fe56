/*
 * Turns a data source's stored JSON into a value and opens the trace span of a query.
 */
#include "pkg/tsdb/prometheus/utils/utils.h"

#include <map>

#include "base/json/json.h"
#include "pkg/tsdb/prometheus/models/query.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::prometheus::utils {

Result<json::Value> GetJsonData(const backend::DataSourceInstanceSettings& settings) {
  // Reading into a map makes settings that aren't an object, such as a list, fail here.
  std::map<std::string, json::Value> members;
  TRY_OR(json::Unmarshal(settings.JSONData, members), errors::Format("error unmarshalling JSONData: %w", error));
  return json::Value::ObjectOf(members);
}

tracing::ScopedSpan StartTrace(const Context& ctx, tracing::Tracer* tracer, const models::Query& query) {
  if (tracer == nullptr) {
    // The span is null here, so a caller must check it before adding attributes.
    return {ctx, nullptr};
  }
  tracing::ScopedSpan span = tracer->Start(ctx, "datasource.prometheus");
  span->SetAttributes("expr", query.Expr);
  span->SetAttributes("start_unixnano", query.Start.UnixNano());
  span->SetAttributes("stop_unixnano", query.End.UnixNano());
  return span;
}

}  // namespace lumeris::prometheus::utils
