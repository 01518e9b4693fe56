#pragma once

#include <memory>

#include "base/net/listener.h"
#include "base/tasks/signal.h"
#include "pkg/api/frontendlogging/endpoints.h"
#include "pkg/api/health.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/registry/registry.h"
#include "pkg/web/framework.h"

namespace lumeris::accesscontrol {
class Service;
}
namespace lumeris::contexthandler {
class ContextHandler;
}
namespace lumeris::csrf {
class Service;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::metrics {
class Catalogue;
}
namespace lumeris::plugins {
class Client;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::api {

class IndexPage;

/// The console's web server: it builds the global chain of middlewares, hands the routes to the router, and serves.
/// It holds only what this takes; each area of the API is a class in a folder of its own, which registers its routes.
class HTTPServer final : public registry::BackgroundService, public registry::TakesTimeToStart {
 public:
  /// All of them outlive the server.
  struct Services {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    routing::RouteRegister& RouteRegister;
    const featuremgmt::FeatureToggles& Features;
    tracing::Tracer& Tracer;
    metrics::Catalogue& Metrics;
    const csrf::Service& Csrf;
    localcache::CacheService& CacheService;
    sqlstore::Store& SQLStore;
    const contexthandler::ContextHandler& ContextHandler;
    accesscontrol::Service& AccessControl;
    plugins::Client& PluginClient;
    const api::IndexPage& IndexPage;
    const plugins::StaticRouteResolver& PluginRoutes;
  };

  /// With a `listener` it serves on that, whatever the settings say.
  HTTPServer(Services services, std::unique_ptr<net::Listener> listener);

  /// Before `Run`: a middleware at the end of the global chain.
  void AddMiddleware(web::Handler middleware) { middlewares.push_back(std::move(middleware)); }

  /// Before `Run`: `factory` makes a middleware for each route from its pattern.
  void AddNamedMiddleware(routing::RegisterNamedMiddleware factory) { namedMiddlewares.push_back(std::move(factory)); }

  /// Serves until the context ends. Then it stops listening, closes idle connections, and returns when the requests
  /// in flight are answered. After 25 seconds it breaks them off.
  Result<> Run(const Context& ctx) override;

  Result<> AwaitReady(const Context& ctx) const override { return listening.Wait(ctx); }

 private:
  // chain.cpp
  void ApplyRoutes();
  void AddMiddlewaresAndStaticRoutes();
  void MapStatic(std::string_view directory, std::string prefix, std::vector<std::string> exclude = {});

  const Services services;
  std::unique_ptr<net::Listener> listener;
  const log::Logger logger = log::New("http.server");
  const HealthAPI health;
  frontendlogging::FrontendLogEndpoints frontendLog;
  web::Handlers middlewares;
  std::vector<routing::RegisterNamedMiddleware> namedMiddlewares;
  web::Framework framework;
  tasks::Signal listening;
};

std::unique_ptr<HTTPServer> ProvideHTTPServer(HTTPServer::Services services,
                                              std::unique_ptr<net::Listener> listener = nullptr);

}  // namespace lumeris::api
