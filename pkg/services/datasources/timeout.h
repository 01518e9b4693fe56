#pragma once

#include "base/time/duration.h"

namespace lumeris::datasources {

struct DataSource;

/// How long one request to the data source may take, to the end of its answer. Without a setting of its own that is the
/// limit of all data sources. 0 is none.
Duration TimeoutOf(const DataSource& dataSource);

}  // namespace lumeris::datasources
