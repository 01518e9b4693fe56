#include "pkg/api/http_server.h"

#include "base/http/server.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "pkg/api/listening.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

/// What the requests in flight have at a stop. Afterwards the plug-ins must stop, and the process has 30 seconds for
/// all.
constexpr Duration ShutdownGrace = 25s;

}  // namespace

HTTPServer::HTTPServer(Services given, std::unique_ptr<net::Listener> opened)
    : services(std::move(given)),
      listener(std::move(opened)),
      health(services.Cfg, services.CacheService, services.SQLStore),
      frontendLog(services.Cfg, services.Clock, services.PluginRoutes) {
  if (listener) {
    logger.Debug("Using provided listener");
  }
}

Result<> HTTPServer::Run(const Context& ctx) {
  const setting::Cfg& cfg = services.Cfg;
  ApplyRoutes();

  http::ServerOptions options{.ReadTimeout = cfg.ReadTimeout, .Log = &logger};
  options.TLS = TRY(ConfigureTLS(cfg));
  const std::unique_ptr<http::Server> server = TRY(http::Server::New(framework.AsHandler(), std::move(options)));
  if (!listener) {
    listener = TRY(OpenListener(ctx, cfg));
  }
  logger.Info("HTTP Server Listen", "address", listener->Addr(), "protocol", cfg.Protocol, "subUrl", cfg.AppSubURL,
              "socket", cfg.SocketPath);
  listening.Set();

  // Leaving this function waits for the watcher, and so for the requests in flight.
  tasks::Group watcher(ctx);
  watcher.Start([&](const Context& running) -> Result<> {
    std::ignore = tasks::WaitForEnd(running);
    const CancelScope finishing = Context::Background().WithCancel();
    tasks::Timer limit(services.Clock, [&] { finishing.Cancel(); });
    limit.Set(ShutdownGrace);
    if (!server->Shutdown(finishing)) {
      logger.Warn("Breaking off the requests that are still in flight", "after", ShutdownGrace);
      server->Close();
    }
    return {};
  });

  Result<> served = server->Serve(*listener);
  if (!served.Is(http::ErrServerClosed)) {
    return served;
  }
  logger.Debug("server was shutdown gracefully");
  return {};
}

std::unique_ptr<HTTPServer> ProvideHTTPServer(HTTPServer::Services services, std::unique_ptr<net::Listener> listener) {
  return std::make_unique<HTTPServer>(std::move(services), std::move(listener));
}

}  // namespace lumeris::api
