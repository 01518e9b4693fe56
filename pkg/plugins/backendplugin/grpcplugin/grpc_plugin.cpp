/*
 * Runs a plug-in as a child process and forwards the server's calls to it. Start, Stop and Restart
 * take turns through `changing`, and publish or withdraw the current process under `mutex`, which
 * is held briefly. A call takes only `mutex`, copies the channel and then runs without a lock, so
 * it neither waits for a start nor holds up a stop. Decommissioning takes no lock: it cancels a
 * scope that calls off a start in progress and makes later ones fail.
 */
#include "pkg/plugins/backendplugin/grpcplugin/grpc_plugin.h"

#include <algorithm>
#include <mutex>
#include <ranges>
#include <set>

#include "base/os/environment.h"
#include "base/tasks/mutex.h"
#include "base/text/strings.h"
#include "pkg/infra/process/process.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/backendplugin/grpcplugin/client_v2.h"
#include "pkg/plugins/backendplugin/grpcplugin/plugin_process.h"

namespace lumeris::grpcplugin {
namespace {

using backendplugin::PluginUnavailableError;

/// Adds the server's variables, and what makes a program know that it was started as a plug-in. Each name stays once,
/// where it came last.
std::vector<std::string> Environment(std::vector<std::string> entries) {
  // The order decides who wins: the given entries come first, then the server's own, then the
  // fixed ones. With SHARED=plugin given and SHARED=server in the server's environment, the
  // process sees SHARED=server, and a given PLUGIN_MIN_PORT=1 gives way to 10000.
  std::ranges::move(os::AllEnv(), std::back_inserter(entries));
  for (const char* entry : {"zephrin_plugin_type=datasource", "PLUGIN_MIN_PORT=10000", "PLUGIN_MAX_PORT=25000",
                            "PLUGIN_PROTOCOL_VERSIONS=2"}) {
    entries.emplace_back(entry);
  }
  std::set<std::string, std::less<>> later;
  std::vector<std::string> environment;
  // Walking from the back, the first entry met for a name is its last one. emplace reports false
  // for a name already seen, and that earlier entry is dropped.
  for (std::string& entry : std::views::reverse(entries)) {
    if (later.emplace(text::Cut(entry, "=").Before).second) {
      environment.push_back(std::move(entry));
    }
  }
  // The entries were collected from back to front, so this restores their order.
  std::ranges::reverse(environment);
  return environment;
}

/// Gives each call a span, whose trace the plug-in can take up.
grpc::ClientInterceptor Traced(tracing::Tracer& tracer) {
  return [&tracer](grpc::OutgoingCall& call) -> Result<> {
    // On the heap, because the span has to outlast this function and move into the callback below.
    auto span =
        std::make_unique<tracing::ScopedSpan>(tracer.Start(call.Ctx, call.Method, {.Kind = tracing::SpanKind::Client}));
    call.Ctx = span->Context();
    tracer.Inject(call.Ctx, call.Metadata, **span);
    // The callback owns the span, which therefore stays open until the call has ended and its
    // error, if any, is recorded.
    call.OnEnd.emplace_back([span = std::move(span)](const Result<>& outcome) {
      if (!outcome) {
        (*span)->RecordError(outcome.Err());
      }
    });
    return {};
  };
}

class GRPCPlugin final : public backendplugin::Plugin {
 public:
  GRPCPlugin(std::string pluginID, log::Logger logger, std::vector<std::string> environment,
             PluginDescriptor descriptor, tracing::Tracer& tracer)
      : pluginID(std::move(pluginID)),
        logger(std::move(logger)),
        environment(std::move(environment)),
        descriptor(std::move(descriptor)),
        tracer(tracer) {}

  std::string_view PluginID() const override { return pluginID; }
  const log::Logger& Logger() const override { return logger; }
  bool IsManaged() const override { return descriptor.Managed; }

  Result<> Start(const Context& ctx) override;
  Result<> Stop(const Context& ctx) override;
  Result<bool> Restart(const Context& ctx) override;
  bool Exited() const override;
  bool IsRunning() const override;

  // Doesn't stop a process that already runs; that takes a Stop. It needs no lock, so it gets
  // through while a start holds `changing`.
  Result<> Decommission() override {
    inUse.Cancel();
    return {};
  }
  bool IsDecommissioned() const override { return inUse.IsDone(); }

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    return Ask(&Client::QueryData, ctx, request);
  }
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override {
    return Ask(&Client::CallResource, ctx, request, sender);
  }
  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override {
    return Ask(&Client::CheckHealth, ctx, request);
  }
  Result<backend::CollectMetricsResult> CollectMetrics(const Context& ctx,
                                                       const backend::CollectMetricsRequest& request) override {
    return Ask(&Client::CollectMetrics, ctx, request);
  }
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override {
    return Ask(&Client::PublishStream, ctx, request);
  }
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override {
    return Ask(&Client::RunStream, ctx, request, sender);
  }
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override {
    return Ask(&Client::SubscribeStream, ctx, request);
  }

 private:
  using Client = plugins::Client;

  template <class Handler, class Answer, class Request, class... Sender>
  Answer Ask(Answer (Handler::*operation)(const Context&, const Request&, Sender&...), const Context& ctx,
             const Request& request, Sender&... sender) const;
  // Whoever calls this or StopCurrent must hold `changing`, or two starts could overlap and one
  // process replace the other unnoticed.
  Result<> StartAnew(const Context& ctx);
  void StopCurrent();
  void WarnOfElevatedPrivileges() const;

  const std::string pluginID;
  const log::Logger logger;
  const std::vector<std::string> environment;
  const PluginDescriptor descriptor;
  tracing::Tracer& tracer;
  const CancelScope inUse = Context::Background().WithCancel();  ///< Ends when the plug-in is decommissioned.

  tasks::Mutex changing;  ///< Held through starts and stops, which may take long. Nobody else waits for them.
  bool isWanted = false;  ///< From a start that succeeded until a stop. Only who holds `changing` looks at it.
  // Guards `process` and `cannotStart`. Taken after `changing` where both are needed, and not held
  // while a process starts, connects or is destroyed.
  mutable std::mutex mutex;
  // Null before the first start, during a start, after a stop and after a start that failed.
  std::unique_ptr<PluginProcess> process;
  // Set when the last attempt could not even create the process, as with a missing executable.
  // Exited then says false, which keeps Restart from trying in vain.
  bool cannotStart = false;
};

Result<> GRPCPlugin::Start(const Context& ctx) {
  const auto lock = TRY(changing.Lock(ctx));
  TRY(StartAnew(ctx));
  // Reached after success alone, so Restart does not take up a plug-in whose first start failed.
  isWanted = true;
  return {};
}

Result<bool> GRPCPlugin::Restart(const Context& ctx) {
  const auto lock = TRY(changing.Lock(ctx));
  // Without `isWanted` a plug-in that was stopped or never started would be brought up here, since
  // Exited is true for those as well. If StartAnew fails, `isWanted` stays true and a later
  // Restart may try again.
  if (!isWanted || !Exited()) {
    return false;
  }
  logger.Debug("Restarting plugin");
  TRY(StartAnew(ctx));
  return true;
}

Result<> GRPCPlugin::StartAnew(const Context& ctx) {
  if (IsDecommissioned()) {
    return errors::New("plugin is being removed");
  }
  // The old process goes before the new one is created, so the two never run side by side. From
  // here until the new one is connected, calls get PluginUnavailableError.
  StopCurrent();
  Result<std::unique_ptr<os::ChildProcess>> child =
      os::ChildProcess::Start({.Arguments = {descriptor.ExecutablePath}, .Environment = Environment(environment)});
  {
    const std::lock_guard held(mutex);
    cannotStart = !child;
  }
  TRY(child.Status());

  const CancelScope starting = ctx.WithCancel();
  // Lets a removal interrupt the wait for the handshake, which otherwise ends with `ctx`. It is
  // declared after `starting`, which its callback refers to, and so is destroyed before it.
  const Subscription removal = inUse.OnDone([&] { starting.Cancel(); });
  std::unique_ptr<PluginProcess> started =
      TRY(PluginProcess::Connect(starting, std::move(*child), logger, {.Interceptors = {Traced(tracer)}}));
  // Runs before `process` is set, so whoever needs the channel has it before calls through this
  // object can succeed.
  if (descriptor.OnStart) {
    descriptor.OnStart(started->Channel());
  }
  {
    const std::lock_guard held(mutex);
    process = std::move(started);
  }
  WarnOfElevatedPrivileges();
  return {};
}

Result<> GRPCPlugin::Stop(const Context& ctx) {
  const auto lock = TRY(changing.Lock(ctx));
  isWanted = false;
  StopCurrent();
  return {};
}

void GRPCPlugin::StopCurrent() {
  // Declared before the lock, so it is destroyed after the lock is released. The other order would
  // make each call wait until the process has ended.
  std::unique_ptr<PluginProcess> stopping;  // Destroyed without the lock, since that takes a while.
  const std::lock_guard held(mutex);
  stopping.swap(process);
}

bool GRPCPlugin::Exited() const {
  const std::lock_guard held(mutex);
  // Without a process the answer is true, also before the first start and after a stop, unless the
  // last attempt could not create one.
  return process ? process->HasEnded() : !cannotStart;
}

bool GRPCPlugin::IsRunning() const {
  // Not the opposite of Exited: after a start that could not create the process, both are false.
  const std::lock_guard held(mutex);
  return process && !process->HasEnded();
}

template <class Handler, class Answer, class Request, class... Sender>
Answer GRPCPlugin::Ask(Answer (Handler::*operation)(const Context&, const Request&, Sender&...), const Context& ctx,
                       const Request& request, Sender&... sender) const {
  // The lock covers the check and the copy of the channel. The call itself may take long and runs
  // without it. If the process ends in between, the error comes from the call.
  std::unique_lock held(mutex);
  if (!process || process->HasEnded()) {
    return PluginUnavailableError;
  }
  ClientV2 client(process->Channel());
  held.unlock();
  return (client.*operation)(ctx, request, sender...);
}

void GRPCPlugin::WarnOfElevatedPrivileges() const {
  const Result<bool> elevated = process::IsRunningWithElevatedPrivileges();
  if (!elevated.Ok()) {
    // Not being able to find out is no reason to fail, since the plug-in has already started.
    logger.Debug("Error checking plugin process execution privilege", "err", elevated.Err());
  } else if (*elevated) {
    logger.Warn("Plugin process is running with elevated privileges. This is not recommended");
  }
}

}  // namespace

backendplugin::PluginFactoryFunc NewFactory(PluginDescriptor descriptor, tracing::Tracer& tracer) {
  return [descriptor = std::move(descriptor), &tracer](std::string pluginID, log::Logger logger,
                                                       std::vector<std::string> environment) {
    // The descriptor is copied into each plug-in, so one factory can make several.
    return Result<std::shared_ptr<backendplugin::Plugin>>(std::make_shared<GRPCPlugin>(
        std::move(pluginID), std::move(logger), std::move(environment), descriptor, tracer));
  };
}

}  // namespace lumeris::grpcplugin
