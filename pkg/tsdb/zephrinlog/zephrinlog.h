#pragma once

#include <memory>
#include <string>

#include "base/http/client.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/backend/resource.h"

namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::zephrinlog {

/// What is kept for one data source until its settings change.
struct DatasourceInfo {
  http::Client HTTPClient;
  std::string URL;
};

/// The back end "zephrinlog": log lines, series that the log database computes from them, and look-ups of labels.
class Service final : public backend::QueryDataHandler, public backend::CallResourceHandler {
 public:
  Service(const httpclient::Provider& clients, tracing::Tracer& tracer);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  /// Hands on GET requests for "labels?...", "label/..." and "series?...".
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override;

 private:
  Result<std::shared_ptr<DatasourceInfo>> GetDSInfo(const Context& ctx, const backend::PluginContext& call) {
    return im.Get(ctx, call);
  }

  backend::instancemgmt::InstanceManager<DatasourceInfo> im;
  const log::Logger plog;
  tracing::Tracer& tracer;
};

}  // namespace lumeris::zephrinlog
