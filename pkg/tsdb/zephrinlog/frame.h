#pragma once

#include "pkg/tsdb/zephrinlog/query.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::zephrinlog {

/// Gives a frame of the answer what the browser needs: a series its name, log lines their ids, and both the query text
/// and the figures about the query.
Result<> AdjustFrame(data::Frame& frame, const ZephrinlogQuery& query);

}  // namespace lumeris::zephrinlog
