#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>

#include "base/http/client.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/backend/resource.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::data {
class FrameJSONCache;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::zephrinlog {

/// What is kept for one data source until its settings change.
struct DatasourceInfo {
  http::Client HTTPClient;
  std::string URL;
  /// The last frame of each running tail, by its path. Guarded by `StreamsMu`.
  std::map<std::string, std::shared_ptr<const data::FrameJSONCache>> Streams;
  std::shared_mutex StreamsMu;
};

/// The back end "zephrinlog": log lines, series that the log database computes from them, and look-ups of labels;
/// and as streams, the lines that a query finds from now on.
class Service final : public backend::QueryDataHandler,
                      public backend::CallResourceHandler,
                      public backend::StreamHandler {
 public:
  Service(const httpclient::Provider& clients, const featuremgmt::FeatureToggles& features, tracing::Tracer& tracer,
          tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  /// Hands on GET requests for "labels?...", "label/..." and "series?...".
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override;

  /// Paths begin with "tail/", and the data is a query's model. Who joins a running tail gets its last frame first.
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override;
  /// Sends a frame for each message of the log database; without its schema while that stays the same.
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override;
  /// Nobody may publish.
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override;

 private:
  Result<std::shared_ptr<DatasourceInfo>> GetDSInfo(const Context& ctx, const backend::PluginContext& call) {
    return im.Get(ctx, call);
  }

  backend::instancemgmt::InstanceManager<DatasourceInfo> im;
  const featuremgmt::FeatureToggles& features;
  const log::Logger plog;
  tracing::Tracer& tracer;
  tasks::Clock& clock;
  /// Tails share it, whatever the data source.
  const http::Sender tailTransport;
};

}  // namespace lumeris::zephrinlog
