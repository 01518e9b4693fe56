#pragma once

#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::backend {
struct DataSourceInstanceSettings;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::azureauth {

/// Has each request carry an Azure access token, if the data source has credentials for that.
Result<> ConfigureAzureAuthentication(const setting::Cfg& cfg, backend::httpclient::Options& options,
                                      const backend::DataSourceInstanceSettings& settings);

}  // namespace lumeris::azureauth
