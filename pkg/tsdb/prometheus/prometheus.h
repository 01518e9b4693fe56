#pragma once

#include "base/tasks/group.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/backend/resource.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}

namespace lumeris::httpclient {
class Provider;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::prometheus {

/// The back end "prometheus". Its resources are those of the server's own API, and "version-detect". Feature toggles
/// choose which of two ways answers a query, or that both do and are compared.
class Service final : public backend::QueryDataHandler, public backend::CallResourceHandler {
 public:
  /// All must outlive the service. The tracer may be null.
  Service(const httpclient::Provider& httpClients, const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features,
          tracing::Tracer* tracer, tasks::Clock& clock);
  ~Service() override;

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override;

 private:
  struct Instance;

  Result<std::shared_ptr<Instance>> NewInstance(const Context& ctx,
                                                const backend::DataSourceInstanceSettings& settings) const;

  /// Returns the buffered way's answer, which a task compares with the streaming way's afterwards.
  Result<backend::QueryDataResponse> QueryBothWays(const Context& ctx, const Instance& instance,
                                                   const backend::QueryDataRequest& request);

  const httpclient::Provider& httpClients;
  const setting::Cfg& cfg;
  const featuremgmt::FeatureToggles& features;
  tracing::Tracer* const tracer;
  tasks::Clock& clock;
  const log::Logger logger;
  backend::instancemgmt::InstanceManager<Instance> instances;
  tasks::Group comparisons{{}, tasks::Group::OnFailure::KeepGoing};
};

/// Whether a query failed because of what the server, or a proxy in front of it, answered.
bool IsAPIError(const Error& error);

/// Words an error for which `IsAPIError` holds as "message: detail", for people. Returns any other as it is.
Error ConvertAPIError(const Error& error);

}  // namespace lumeris::prometheus
