#pragma once

#include <vector>

#include "pkg/tsdb/elasticsearch/client/client.h"
#include "pkg/tsdb/elasticsearch/models.h"

namespace lumeris::elasticsearch {

/// Whether a query asks for anything at all.
bool HasMetricsOrAggregations(const Query& query);

/// One search over the time range for each query, in their order. It puts the settings of the queries' metrics into the
/// form that the server takes, where a script is a plain text.
Result<std::vector<es::SearchRequest>> BuildSearches(const es::Client& client, std::vector<Query>& queries,
                                                     const backend::TimeRange& range);

}  // namespace lumeris::elasticsearch
