#pragma once

#include "base/http/round_tripper.h"
#include "pkg/api/pluginproxy/plugin_proxy.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace datasourceproxy { class DataSourceProxyService; }
namespace plugins { class Store; }
namespace pluginsettings { class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Forwards requests of browsers to data sources, and to where the routes of apps lead.
class DataProxyAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    datasourceproxy::DataSourceProxyService& DataProxy;
    const plugins::Store& Plugins;
    pluginsettings::Service& PluginSettings;
    secrets::Service& Secrets;
    tracing::Tracer& Tracer;
  };

  explicit DataProxyAPI(const Services& services);

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void ProxyPluginRequest(models::ReqContext& c) const;

  const Services services;
  const pluginproxy::PluginProxy::Services proxyServices;
  const http::Sender pluginTransport;
};

}  // namespace lumeris::api
