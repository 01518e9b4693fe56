#pragma once

#include <string>
#include <vector>

#include "base/http/proxy/reverse_proxy.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/models.h"

// clang-format off
namespace lumeris {
namespace models { class ReqContext; }
namespace pluginsettings { struct DTO; }
namespace secrets { class Service; }
namespace setting { struct Cfg; }
namespace tracing { class Tracer; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pluginproxy {

/// For all requests to the routes of apps.
http::Sender NewPluginTransport(const setting::Cfg& cfg);

/// One request on its way to a route of an app, and back. Whatever it is made of must outlive it.
class PluginProxy {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    secrets::Service& Secrets;
    tracing::Tracer& Tracer;
  };

  /// `settings` are the app's in the caller's organisation, `routes` those of its manifest, and `proxyPath` is what the
  /// caller wants there, escaped.
  PluginProxy(const Services& services, http::Sender transport, const models::ReqContext& c,
              const pluginsettings::DTO& settings, const std::vector<plugins::Route>& routes, std::string proxyPath)
      : services(services),
        transport(std::move(transport)),
        c(c),
        settings(settings),
        routes(routes),
        proxyPath(std::move(proxyPath)) {}

  /// Refuses the request, or forwards it with what the route adds from the app's settings.
  void HandleRequest();

 private:
  http::Direction Direct(http::Request& request) const;

  const Services& services;
  const http::Sender transport;
  const models::ReqContext& c;
  const pluginsettings::DTO& settings;
  const std::vector<plugins::Route>& routes;
  std::string proxyPath;
  const plugins::Route* matchedRoute = nullptr;
};

}  // namespace lumeris::pluginproxy
