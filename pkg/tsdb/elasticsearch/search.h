#pragma once

#include <vector>

#include "pkg/tsdb/elasticsearch/client/client.h"
#include "pkg/tsdb/elasticsearch/models.h"

namespace lumeris::elasticsearch {

/// Whether a query asks for anything at all.
bool HasMetricsOrAggregations(const Query& query);

/// One search over the time range for each query, in their order. Afterwards the queries are as the answers show them:
/// without the groupings that can't be sent, and with the metrics' scripts as plain texts.
Result<std::vector<es::SearchRequest>> BuildSearches(const es::Client& client, std::vector<Query>& queries,
                                                     const backend::TimeRange& range);

}  // namespace lumeris::elasticsearch
