#pragma once

#include <memory>

#include "base/prom/registry.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/manager/registry/in_memory.h"

namespace lumeris::tasks {
class Clock;
}
namespace lumeris::plugins::config {
struct Cfg;
}

namespace lumeris::plugins::client {

/// Asks the back end of the plug-in that a request names. `PluginNotRegisteredError` when there is none, or it is about
/// to go.
///
/// A query that fails while its plug-in is being replaced waits for the other version, and is made again.
///
/// Failures of `QueryData` are those of plugins/errors.h for API clients, and keep the back end's own as their cause.
/// `CheckHealth` turns any that it can't name into `HealthCheckFailedError`.
class Service final : public Client {
 public:
  Service(const registry::InMemory& pluginRegistry, const config::Cfg& cfg, prom::Registry& metrics,
          const tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override;
  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override;
  Result<backend::CollectMetricsResult> CollectMetrics(const Context& ctx,
                                                       const backend::CollectMetricsRequest& request) override;
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override;
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override;
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override;

 private:
  Result<backend::QueryDataResponse> QueryThroughReplacements(const Context& ctx,
                                                              const backend::QueryDataRequest& request) const;

  /// Makes the call, and measures it if it has an `endpoint`.
  template <class Handler, class Answer, class Request, class... Sender>
  Answer Call(Answer (Handler::*operation)(const Context&, const Request&, Sender&...), std::string_view endpoint,
              const Context& ctx, const Request& request, Sender&... sender) const;

  void Report(const Context& ctx, const backend::PluginContext& caller, std::string_view endpoint, Duration elapsed,
              bool succeeded) const;

  const registry::InMemory& pluginRegistry;
  const config::Cfg& cfg;
  const tasks::Clock& clock;
  prom::CounterVec& requests;
  prom::HistogramVec& durations;
  const log::Logger logger = log::New("plugin.instrumentation");
};

}  // namespace lumeris::plugins::client
