#pragma once

#include <vector>

#include "pkg/tsdb/elasticsearch/client/search_response.h"
#include "pkg/tsdb/elasticsearch/models.h"

namespace lumeris::elasticsearch {

/// Turns the answers of a multi-search into frames. The answer at a position belongs to the query at the same position;
/// a query without one gets no entry, and surplus answers are ignored. The queries are as they were sent: with their
/// scripts as plain texts.
Result<backend::QueryDataResponse> GetTimeSeries(const es::MultiSearchResponse& response,
                                                 const std::vector<Query>& queries);

}  // namespace lumeris::elasticsearch
