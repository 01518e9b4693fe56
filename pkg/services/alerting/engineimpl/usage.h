#pragma once

#include "pkg/infra/usagestats/usagestats.h"

namespace lumeris::datasources {
class DataSourceService;
}

namespace lumeris::alerting {

class AlertStore;

/// How many conditions of stored alerts ask data sources of each type.
Result<usagestats::Figures> CountDataSourceUsage(const Context& ctx, AlertStore& alerts,
                                                 datasources::DataSourceService& dataSources,
                                                 const usagestats::Service& usageStats);

}  // namespace lumeris::alerting
