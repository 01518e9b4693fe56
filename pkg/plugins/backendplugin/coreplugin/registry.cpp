/*
 * Lets back ends that are built into the server appear as ordinary plug-ins. `Get` looks up the
 * handlers of an id and wraps them in a factory. A plug-in made by it sends its calls through
 * `Ask` to the matching handler, or answers `MethodNotImplementedError` where there is none.
 * Starting, stopping and decommissioning change nothing, since no process stands behind it.
 */
#include "pkg/plugins/backendplugin/coreplugin/registry.h"

#include "pkg/plugins/backendplugin/errors.h"

namespace lumeris::coreplugin {
namespace {

using backendplugin::MethodNotImplementedError;

/// Runs from the moment when it is made, for as long as the server.
class CorePlugin final : public backendplugin::Plugin {
 public:
  CorePlugin(std::string pluginID, log::Logger logger, const Handlers& handlers)
      : pluginID(std::move(pluginID)), logger(std::move(logger)), handlers(handlers) {}

  std::string_view PluginID() const override { return pluginID; }
  const log::Logger& Logger() const override { return logger; }

  Result<> Start(const Context&) override { return {}; }
  Result<> Stop(const Context&) override { return {}; }
  // False means that nothing had to be started again, which fits `Exited` being false throughout.
  Result<bool> Restart(const Context&) override { return false; }
  bool IsManaged() const override { return true; }
  bool Exited() const override { return false; }
  // Succeeds without effect: `IsDecommissioned` stays false, and calls are still answered.
  Result<> Decommission() override { return {}; }
  bool IsDecommissioned() const override { return false; }

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    return Ask(handlers.QueryData, &backend::QueryDataHandler::QueryData, ctx, request);
  }

  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override {
    return Ask(handlers.CallResource, &backend::CallResourceHandler::CallResource, ctx, request, sender);
  }

  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override {
    return Ask(handlers.CheckHealth, &backend::CheckHealthHandler::CheckHealth, ctx, request);
  }

  /// The server's own metrics include those of its built-in back ends.
  Result<backend::CollectMetricsResult> CollectMetrics(const Context&, const backend::CollectMetricsRequest&) override {
    return MethodNotImplementedError;
  }

  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override {
    return Ask(handlers.Streams, &backend::StreamHandler::PublishStream, ctx, request);
  }

  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override {
    return Ask(handlers.Streams, &backend::StreamHandler::RunStream, ctx, request, sender);
  }

  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override {
    return Ask(handlers.Streams, &backend::StreamHandler::SubscribeStream, ctx, request);
  }

 private:
  // `operation` points to a virtual method of the handler's interface, so the call reaches the
  // service's own override. The arguments are passed on by reference, so that a `sender` is the
  // caller's own object and not a copy.
  template <class Handler, class Answer, class... Parameters, class... Arguments>
  static Answer Ask(Handler* handler, Answer (Handler::*operation)(Parameters...), Arguments&... arguments) {
    if (handler == nullptr) {
      return MethodNotImplementedError;
    }
    return (handler->*operation)(arguments...);
  }

  const std::string pluginID;
  const log::Logger logger;
  const Handlers handlers;
};

}  // namespace

// Ids are compared exactly. Callers must test the result first, since calling an empty
// `std::function` throws `std::bad_function_call`.
backendplugin::PluginFactoryFunc Registry::Get(std::string_view pluginID) const {
  const auto found = store.find(pluginID);
  if (found == store.end()) {
    return nullptr;
  }
  // The handlers are copied into the factory, so it doesn't refer to the registry's map later. The
  // environment goes unused because no process is started. Each call makes a new plug-in, but
  // those of one id share the same service objects.
  return [handlers = found->second](std::string id, log::Logger logger, const std::vector<std::string>&) {
    return Result<std::shared_ptr<backendplugin::Plugin>>(
        std::make_shared<CorePlugin>(std::move(id), std::move(logger), handlers));
  };
}

}  // namespace lumeris::coreplugin
