#pragma once

#include <string>

#include "base/http/client.h"
#include "base/url/values.h"
#include "pkg/infra/log/log.h"
#include "pkg/tsdb/graphite/response.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"

namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::graphite {

/// What is kept for one data source until its settings change.
struct DatasourceInfo {
  http::Client HTTPClient;
  std::string URL;
};

/// The back end "graphite". Each query is a request to Graphite's render API.
class Service final : public backend::QueryDataHandler {
 public:
  Service(const httpclient::Provider& clients, tracing::Tracer& tracer);

  /// A query without a target has no response. Any failure fails the whole request.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

 private:
  struct Target {
    std::string RefID;
    std::string Text;
  };

  Result<std::vector<Target>> GetTargets(const std::vector<backend::DataQuery>& queries) const;
  Result<data::Frames> Render(const Context& ctx, const DatasourceInfo& info, const backend::PluginContext& call,
                              const url::Values& form) const;
  Result<std::vector<TargetResponseDTO>> ParseResponse(const http::Response& response) const;

  const log::Logger logger;
  backend::instancemgmt::InstanceManager<DatasourceInfo> im;
  tracing::Tracer& tracer;
};

}  // namespace lumeris::graphite
