#include "pkg/server/server.h"

#include <unistd.h>

#include "base/errors/stack.h"
#include "base/net/dial.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/provisioning/provisioning.h"
#include "pkg/setting/cfg.h"

namespace lumeris::server {
namespace {

/// "api::HTTPServer".
std::string NameOf(const registry::BackgroundService& service) {
  return text::ReplaceAll(text::TrimPrefix(errors::Demangle(typeid(service).name()), "lumeris::"),
                          "(anonymous namespace)::", "");
}

bool IsDisabled(const registry::BackgroundService& service) {
  const auto* switchable = dynamic_cast<const registry::CanBeDisabled*>(&service);
  return switchable != nullptr && switchable->IsDisabled();
}

Result<> AwaitReady(const registry::BackgroundServiceRegistry& background, const Context& ctx) {
  for (const registry::BackgroundService* service : background.GetServices()) {
    const auto* starting = dynamic_cast<const registry::TakesTimeToStart*>(service);
    if (starting != nullptr && !IsDisabled(*service)) {
      TRY(starting->AwaitReady(ctx));
    }
  }
  return {};
}

}  // namespace

Result<std::unique_ptr<Server>> Server::New(const Options& options, const Services& services) {
  std::unique_ptr<Server> server(new Server(services));
  const Context& ctx = server->childRoutines.GetContext();

  if (!options.PidFile.empty()) {
    TRY(server->WritePIDFile(options.PidFile));
  }
  services.Metrics.SetEnvironmentInformation(services.Cfg.MetricsZephrinEnvironmentInfo);
  if (services.Roles != nullptr) {
    TRY(services.Roles->RegisterFixedRoles(ctx));
  }
  if (services.Provisioning != nullptr) {
    TRY(services.Provisioning->RunInitProvisioners(ctx));
  }
  return server;
}

Result<> Server::Run() {
  tasks::Group last;
  if (pluginProcesses != nullptr) {
    last.Start([this](const Context& ctx) { return RunService(ctx, *pluginProcesses); });
  }
  for (registry::BackgroundService* service : background.GetServices()) {
    if (!IsDisabled(*service)) {
      childRoutines.Start([this, service](const Context& ctx) { return RunService(ctx, *service); });
    }
  }
  if (AwaitReady(background, childRoutines.GetContext())) {
    NotifySystemd("READY=1");
  }

  logger.Debug("Waiting on services...");
  Result<> outcome = childRoutines.Wait();
  last.Cancel();
  last.Wait().Ignore();
  shutdownFinished.Set();
  return outcome;
}

Result<> Server::Shutdown(const Context& ctx, std::string_view reason) {
  if (shutdownBegun.exchange(true)) {
    return {};
  }
  logger.Info("Shutdown started", "reason", reason);
  childRoutines.Cancel();

  if (!shutdownFinished.Wait(ctx)) {
    logger.Warn("Timed out while waiting for server to shut down");
    return errors::New("timeout waiting for shutdown");
  }
  logger.Debug("Finished waiting for server to shut down");
  return {};
}

int Server::ExitCode(const Result<>& outcome) const {
  if (outcome) {
    return 0;
  }
  logger.Error("Server shutdown", "error", outcome.Err());
  return 1;
}

Result<> Server::WritePIDFile(const std::string& path) const {
  if (const Result<> made = os::MakeDirectories(path::Dir(path), 0700); !made) {
    logger.Report("Failed to verify pid directory", "error", made.Err());
    return made;
  }
  const std::string pid = std::to_string(getpid());
  if (const Result<> written = os::WriteFile(path, pid, 0644); !written) {
    logger.Report("Failed to write pidfile", "error", written.Err());
    return written;
  }
  logger.Info("Writing PID file", "path", path, "pid", pid);
  return {};
}

Result<> Server::RunService(const Context& ctx, registry::BackgroundService& service) const {
  if (ctx.IsDone()) {
    return {};  // A stop that comes before the start is a clean one.
  }
  const std::string name = NameOf(service);
  logger.Debug("Starting background service", "service", name);

  const Result<> outcome = service.Run(ctx);
  if (outcome || outcome.Is(ErrCanceled)) {
    logger.Debug("Stopped background service", "service", name, "reason", outcome ? nullptr : &outcome.Err());
    return {};
  }
  logger.Error("Stopped background service", "service", name, "reason", outcome.Err());
  return errors::Format("%s run error: %w", name, outcome.Err());
}

void Server::NotifySystemd(std::string_view state) const {
  const std::string socket = os::GetEnv("NOTIFY_SOCKET");
  if (socket.empty()) {
    logger.Debug("NOTIFY_SOCKET environment variable empty or unset, can't send systemd notification");
    return;
  }
  const Context& ctx = childRoutines.GetContext();
  const Result<std::unique_ptr<net::Conn>> manager = net::Dial(ctx, net::Network::UnixDatagram, socket);
  if (!manager) {
    logger.Warn("Failed to connect to systemd", "err", manager.Err(), "socket", socket);
  } else if (const Result<> written = (*manager)->Write(ctx, state); !written) {
    logger.Warn("Failed to write notification to systemd", "err", written.Err());
  }
}

}  // namespace lumeris::server
