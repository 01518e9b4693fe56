#pragma once

#include <functional>
#include <optional>

#include "pkg/plugins/plugin.h"

namespace lumeris::plugins::testkit {

/// A back end of which a test sets the answers and sees the state.
class BackEnd final : public backendplugin::Plugin {
 public:
  /// The answer to every call that can fail; success when absent.
  std::optional<Error> Failure;
  backend::QueryDataResponse Response;
  backend::CheckHealthResult Health{.Status = backend::HealthStatus::Ok};
  /// Sent before `Failure`, if there is one.
  std::vector<backend::CallResourceResponse> Pieces;
  /// The last requests.
  backend::CheckHealthRequest CheckedHealth;
  backend::CallResourceRequest CalledResource;

  std::vector<std::string> Environment;
  std::function<void()> OnStart = [] {};
  std::function<void()> OnStop = [] {};
  std::function<void()> OnQuery = [] {};
  int Starts = 0;
  int Stops = 0;
  bool Decommissioned = false;
  bool Managed = true;

  std::string_view PluginID() const override { return "back-end"; }
  const log::Logger& Logger() const override { return logger; }

  Result<> Start(const Context&) override {
    OnStart();
    ++Starts;
    return Outcome();
  }
  Result<> Stop(const Context&) override {
    OnStop();
    ++Stops;
    return Outcome();
  }
  Result<bool> Restart(const Context&) override { return false; }
  bool IsManaged() const override { return Managed; }
  bool Exited() const override { return Starts == Stops; }
  Result<> Decommission() override {
    Decommissioned = true;
    return {};
  }
  bool IsDecommissioned() const override { return Decommissioned; }

  Result<backend::QueryDataResponse> QueryData(const Context&, const backend::QueryDataRequest&) override {
    OnQuery();
    return Answer(Response);
  }
  Result<> CallResource(const Context&, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override {
    CalledResource = request;
    for (const backend::CallResourceResponse& piece : Pieces) {
      TRY(sender.Send(piece));
    }
    return Outcome();
  }
  Result<backend::CheckHealthResult> CheckHealth(const Context&, const backend::CheckHealthRequest& request) override {
    CheckedHealth = request;
    return Answer(Health);
  }
  Result<backend::CollectMetricsResult> CollectMetrics(const Context&, const backend::CollectMetricsRequest&) override {
    return Answer(backend::CollectMetricsResult{.PrometheusMetrics = "up 1"});
  }
  Result<backend::PublishStreamResponse> PublishStream(const Context&, const backend::PublishStreamRequest&) override {
    return Answer(backend::PublishStreamResponse{.Data = "1"});
  }
  Result<> RunStream(const Context&, const backend::RunStreamRequest&, backend::StreamSender&) override {
    return Outcome();
  }
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context&,
                                                           const backend::SubscribeStreamRequest&) override {
    return Answer(backend::SubscribeStreamResponse{});
  }

 private:
  Result<> Outcome() const { return Failure ? Result<>(*Failure) : Result<>(); }

  template <class T>
  Result<T> Answer(T answer) const {
    return Failure ? Result<T>(*Failure) : Result<T>(std::move(answer));
  }

  const log::Logger logger;
};

/// A record as the loader makes it, with this back end, or none.
inline std::shared_ptr<Plugin> NewPlugin(std::string id, Type type, std::shared_ptr<BackEnd> backEnd = nullptr) {
  JSONData manifest;
  manifest.ID = std::move(id);
  manifest.Type = std::move(type);
  manifest.Backend = backEnd != nullptr;
  auto plugin = std::make_shared<Plugin>(std::move(manifest));
  if (backEnd) {
    plugin->RegisterClient(std::move(backEnd));
  }
  return plugin;
}

}  // namespace lumeris::plugins::testkit
