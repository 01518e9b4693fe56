#pragma once

#include <memory>
#include <utility>

#include "pkg/infra/httpclient/provider.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"

namespace lumeris::httpclient {

/// For a back end that keeps an HTTP client for each data source. The first members of an `Instance` are that client
/// and the data source's URL.
template <class Instance>
backend::instancemgmt::InstanceManager<Instance> NewInstanceManager(const Provider& clients) {
  return backend::datasource::NewInstanceManager<Instance>(
      [&clients](const Context&,
                 const backend::DataSourceInstanceSettings& settings) -> Result<std::shared_ptr<Instance>> {
        http::Client client = TRY(clients.New(TRY(settings.HTTPClientOptions())));
        return std::make_shared<Instance>(std::move(client), settings.URL);
      });
}

}  // namespace lumeris::httpclient
