#pragma once

#include <vector>

#include "pkg/expr/nodes.h"

namespace lumeris::expr {

/// The queries of a request, each after those that it needs and otherwise in the order of the request. Of two with one
/// reference id only the later is in it.
using DataPipeline = std::vector<Node>;

/// Fails when a query can't be read or the queries don't fit together. Asks no data source.
Result<DataPipeline> BuildPipeline(const Request& request);

}  // namespace lumeris::expr
