#pragma once

#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::backend {
struct DataSourceInstanceSettings;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::buffered {

/// For the HTTP client through which all requests of a data source go, whichever way its queries are answered.
Result<backend::httpclient::Options> CreateTransportOptions(const setting::Cfg& cfg, const log::Logger& logger,
                                                            const backend::DataSourceInstanceSettings& settings);

}  // namespace lumeris::buffered
