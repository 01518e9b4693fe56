#pragma once

#include <memory>

#include "pkg/tsdb/elasticsearch/client/client.h"

namespace lumeris::elasticsearch {

/// Reads what the data source's settings say. The version may be a text, or one of the few numbers that stood for
/// versions once.
Result<std::shared_ptr<const es::DatasourceInfo>> NewDatasourceInfo(
    const Context& ctx, const backend::DataSourceInstanceSettings& settings);

}  // namespace lumeris::elasticsearch
