#pragma once

#include "pkg/tsdb/elasticsearch/models.h"

namespace lumeris::elasticsearch {

/// Whether a query asks for anything at all. One that does not is searched for nothing, so that answers keep their
/// places.
bool HasMetricsOrAggregations(const Query& query);

/// The search for one query, as JSON, over the times from `from` to `to` in milliseconds. It puts the settings of the
/// query's metrics into the form that the server takes, a script becoming a plain text.
Result<std::string> BuildSearch(Query& query, const std::string& timeField, int64_t from, int64_t to);

}  // namespace lumeris::elasticsearch
