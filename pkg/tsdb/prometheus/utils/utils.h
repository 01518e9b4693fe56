#pragma once

#include "base/json/value.h"
#include "pkg/infra/tracing/tracing.h"

namespace lumeris::backend {
struct DataSourceInstanceSettings;
}  // namespace lumeris::backend

namespace lumeris::prometheus::models {
struct Query;
}

namespace lumeris::prometheus::utils {

/// The data source's settings, which are an object.
Result<json::Value> GetJsonData(const backend::DataSourceInstanceSettings& settings);

/// The span "datasource.prometheus" around everything that is done for a query. Without a tracer there is none.
tracing::ScopedSpan StartTrace(const Context& ctx, tracing::Tracer* tracer, const models::Query& query);

}  // namespace lumeris::prometheus::utils
