/*
 * Passes requests on to the back ends of plug-ins, and measures and logs them on the way. All go
 * through `Call`, which looks the plug-in up, runs the given method of its back end and hands the
 * outcome to `Report` if the call has an endpoint name. The public methods differ in what they do
 * with the answer: `QueryData` repeats it after replacements, translates failures and names
 * frames, `CheckHealth` hides failures it doesn't know, and the others return it unchanged.
 */
#include "pkg/plugins/manager/client/client.h"

#include "base/tasks/clock.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/config/config.h"

namespace lumeris::plugins::client {

using backendplugin::HealthCheckFailedError;
using backendplugin::MethodNotImplementedError;
using backendplugin::PluginNotRegisteredError;
using backendplugin::PluginUnavailableError;

// `Report` passes label values by position, so the order of the names here must match the order
// there. The histogram has no `status`: successes and failures share its buckets, which are in
// milliseconds.
Service::Service(const registry::InMemory& pluginRegistry, const config::Cfg& cfg, prom::Registry& metrics,
                 const tasks::Clock& clock)
    : pluginRegistry(pluginRegistry),
      cfg(cfg),
      clock(clock),
      requests(metrics.AddVec<prom::Counter>(
          {.Namespace = "zephrin", .Name = "plugin_request_total", .Help = "The total amount of plugin requests"},
          {"plugin_id", "endpoint", "status"})),
      durations(metrics.AddVec<prom::Histogram>(
          {.Namespace = "zephrin",
           .Name = "plugin_request_duration_milliseconds",
           .Help = "Plugin request duration",
           .Buckets = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10, 25, 50, 100}},
          {"plugin_id", "endpoint"})) {}

// The method pointer settles the types of request and answer. `Sender` is empty for methods that
// return their whole answer, and is the one extra argument of `CallResource` and `RunStream`.
template <class Handler, class Answer, class Request, class... Sender>
Answer Service::Call(Answer (Handler::*operation)(const Context&, const Request&, Sender&...),
                     std::string_view endpoint, const Context& ctx, const Request& request, Sender&... sender) const {
  // Holding the record keeps the plug-in alive for the whole call, even if the registry drops it
  // meanwhile.
  const registry::PluginRecord plugin = pluginRegistry.Plugin(request.PluginContext.PluginID);
  // Leaves before anything is measured, so requests for absent plug-ins appear in no metric. A
  // plug-in without a back end goes on, and is counted as an error.
  if (!plugin || plugin->IsDecommissioned()) {
    return PluginNotRegisteredError;
  }
  const Instant start = clock.Monotonic();
  Client* backEnd = plugin->Client();
  Answer answer = backEnd != nullptr ? (backEnd->*operation)(ctx, request, sender...) : PluginUnavailableError;
  if (!endpoint.empty()) {
    Report(ctx, request.PluginContext, endpoint, clock.Since(start), answer.Ok());
  }
  return answer;
}

void Service::Report(const Context& ctx, const backend::PluginContext& caller, std::string_view endpoint,
                     Duration elapsed, bool succeeded) const {
  const std::string_view status = succeeded ? "ok" : "error";
  // Fractions are cut off: 1.9 ms is observed as 1, and anything shorter than 1 ms as 0.
  const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
  durations.With({caller.PluginID, endpoint}).Observe(static_cast<double>(milliseconds));
  requests.With({caller.PluginID, endpoint, status}).Inc();
  // The setting is read at each request and governs the log line alone; the metrics above are kept
  // in either case.
  if (!cfg.LogDatasourceRequests) {
    return;
  }

  // Runs from the start of the request that this server is handling, whereas `elapsed` covers just
  // the call to the back end.
  const Duration sinceRequest = log::TimeSinceStart(ctx, clock.Monotonic());
  const std::string traceID = tracing::TraceIDFromContext(ctx, /*sampledOnly=*/false);
  std::vector<text::Arg> pairs = {"status",
                                  status,
                                  "duration",
                                  elapsed,
                                  "pluginId",
                                  caller.PluginID,
                                  "endpoint",
                                  endpoint,
                                  "eventName",
                                  "zephrin-data-egress",
                                  "insight_logs",
                                  true,
                                  "since_zephrin_request_started",
                                  sinceRequest};
  // Keys and values alternate in `pairs`, so both must be added together. What the caller may lack
  // comes last: without a user, a trace or a data source the line ends with
  // `since_zephrin_request_started`.
  const auto add = [&pairs](std::string_view key, const std::string& value) {
    pairs.emplace_back(key);
    pairs.emplace_back(value);
  };
  if (caller.User) {
    add("uname", caller.User->Login);
  }
  if (!traceID.empty()) {
    add("traceID", traceID);
  }
  if (caller.DataSourceInstanceSettings) {
    add("dsName", caller.DataSourceInstanceSettings->Name);
    add("dsUID", caller.DataSourceInstanceSettings->UID);
  }
  logger.Write(log::Level::Info, "Plugin Request Completed", pairs);
}

Result<backend::QueryDataResponse> Service::QueryThroughReplacements(const Context& ctx,
                                                                     const backend::QueryDataRequest& request) const {
  const std::string& pluginID = request.PluginContext.PluginID;
  while (true) {
    // Must be read before the call. If a replacement ends while the back end is still failing, the
    // count has moved on from, say, 3 to 4, and `AwaitReplacement` can tell that asking again is
    // worthwhile. Read afterwards, the count would hide that.
    const int64_t before = pluginRegistry.EndedReplacements(pluginID);
    Result<backend::QueryDataResponse> answer = Call(&Client::QueryData, "queryData", ctx, request);
    // Whatever the failure was, it is returned when there is no replacement to wait for. If the
    // wait itself fails, as on cancellation, that error takes the place of the answer. Every
    // attempt goes through `Call`, and so is measured on its own.
    if (answer || !TRY(pluginRegistry.AwaitReplacement(ctx, pluginID, before))) {
      return answer;
    }
  }
}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  Result<backend::QueryDataResponse> answer = QueryThroughReplacements(ctx, request);
  if (!answer) {
    const Error& error = answer.Err();
    // The three known failures are wrapped without the back end's wording: "no: method not
    // implemented" ends as "[plugin.notImplemented] method not implemented".
    if (error.Is(PluginNotRegisteredError)) {
      return ErrPluginNotRegistered.Errorf("%w", PluginNotRegisteredError);
    }
    if (error.Is(MethodNotImplementedError)) {
      return ErrMethodNotImplemented.Errorf("%w", MethodNotImplementedError);
    }
    if (error.Is(PluginUnavailableError)) {
      return ErrPluginUnavailable.Errorf("%w", PluginUnavailableError);
    }
    // Anything else keeps its text and stays the cause, so callers can still test for it. A
    // cancelled wait for a replacement ends up here as well.
    return ErrPluginDownstreamError.Errorf("%v: %w", "failed to query data", error);
  }
  for (auto& [refID, response] : answer->Responses) {
    if (!response.Frames) {
      continue;
    }
    // The frames are shared, so the name is written into the very objects that the back end
    // returned. Names that it has set itself are kept.
    for (const data::FramePtr& frame : *response.Frames) {
      if (frame->RefID.empty()) {
        frame->RefID = refID;
      }
    }
  }
  return answer;
}

Result<> Service::CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                               backend::CallResourceResponseSender& sender) {
  // Made once, even during a replacement: a second attempt would write to the same `sender` again.
  return Call(&Client::CallResource, "callResource", ctx, request, sender);
}

Result<backend::CheckHealthResult> Service::CheckHealth(const Context& ctx,
                                                        const backend::CheckHealthRequest& request) {
  Result<backend::CheckHealthResult> answer = Call(&Client::CheckHealth, "checkHealth", ctx, request);
  // These three reach the caller as they are. Any other failure is dropped below, not even kept as
  // the cause, so its text doesn't get out.
  if (answer || answer.Err().Is(PluginNotRegisteredError) || answer.Err().Is(MethodNotImplementedError) ||
      answer.Err().Is(PluginUnavailableError)) {
    return answer;
  }
  return errors::Format("%v: %w", "failed to check plugin health", HealthCheckFailedError);
}

Result<backend::CollectMetricsResult> Service::CollectMetrics(const Context& ctx,
                                                              const backend::CollectMetricsRequest& request) {
  return Call(&Client::CollectMetrics, "collectMetrics", ctx, request);
}

// Streams last for as long as somebody watches, which says nothing about the back end: they aren't measured.

Result<backend::PublishStreamResponse> Service::PublishStream(const Context& ctx,
                                                              const backend::PublishStreamRequest& request) {
  // Without an endpoint name `Call` skips `Report`, and with it the log line too.
  return Call(&Client::PublishStream, "", ctx, request);
}

Result<> Service::RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                            backend::StreamSender& sender) {
  return Call(&Client::RunStream, "", ctx, request, sender);
}

Result<backend::SubscribeStreamResponse> Service::SubscribeStream(const Context& ctx,
                                                                  const backend::SubscribeStreamRequest& request) {
  return Call(&Client::SubscribeStream, "", ctx, request);
}

}  // namespace lumeris::plugins::client
