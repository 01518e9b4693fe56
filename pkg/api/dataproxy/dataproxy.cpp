/*
 * Hands requests below /api/datasources/proxy to the data source proxy service, and those below
 * /api/plugin-proxy to the routes of an app. RegisterRoutes puts the checks of sign-in and
 * permission before both. ProxyPluginRequest then finds the plug-in, loads its settings for the
 * caller's organisation and lets a PluginProxy, made for this one request, answer. The transport
 * to apps is built once in the constructor and shared by these requests.
 */
#include "pkg/api/dataproxy/dataproxy.h"

#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/plugins/store.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasourceproxy/datasourceproxy.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/pluginsettings/pluginsettings.h"

namespace lumeris::api {
namespace {

/// What follows "/api/plugin-proxy/ID/", escaped.
std::string GetProxyPath(const models::ReqContext& c) {
  // Works on the escaped path, so that an escaped slash doesn't end the id or split the rest:
  // "/api/plugin-proxy/shop/a%2Fb" gives "a%2Fb".
  const std::string escaped = c.Req().URL.EscapedPath();
  return std::string(text::Cut(text::TrimPrefix(escaped, "/api/plugin-proxy/"), "/").After);
}

}  // namespace

DataProxyAPI::DataProxyAPI(const Services& services)
    : services(services),
      proxyServices{.Cfg = services.Cfg, .Secrets = services.Secrets, .Tracer = services.Tracer},
      pluginTransport(pluginproxy::NewPluginTransport(services.Cfg)) {}

void DataProxyAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  // The scope takes the plug-in's id from the path, so permission for one app doesn't open
  // another.
  const web::Handler mayUseApp =
      authorize(middleware::RequireSignedIn,
                {plugins::ActionAppAccess, plugins::Scopes.GetResourceScope(accesscontrol::Parameter(":pluginId"))});
  const web::Handler mayQuery = authorize(middleware::RequireSignedIn, datasources::ActionQuery);
  const auto toApp = [this](models::ReqContext& c) { ProxyPluginRequest(c); };
  const auto byID = [this](models::ReqContext& c) { services.DataProxy.ProxyDataSourceRequest(c); };
  const auto byUID = [this](models::ReqContext& c) { services.DataProxy.ProxyDatasourceRequestWithUID(c, ""); };

  routes.Group(
      "/api",
      [&](routing::RouteRegister& api) {
        // Each address is registered with and without a rest, so that the bare one reaches the
        // same handler.
        api.Any("/plugin-proxy/:pluginId/*", mayUseApp, toApp);
        api.Any("/plugin-proxy/:pluginId", mayUseApp, toApp);
        api.Any("/datasources/proxy/:id/*", mayQuery, byID);
        api.Any("/datasources/proxy/uid/:uid/*", mayQuery, byUID);
        api.Any("/datasources/proxy/:id", mayQuery, byID);
        api.Any("/datasources/proxy/uid/:uid", mayQuery, byUID);
      },
      middleware::RequireSignedIn);
}

void DataProxyAPI::ProxyPluginRequest(models::ReqContext& c) const {
  const plugins::PluginPtr plugin = services.Plugins.Plugin(c.Ctx(), request::Param(c, ":pluginId"));
  if (!plugin) {
    c.JsonApiErr(http::StatusNotFound, "Plugin not found, no installed plugin with that id");
    return;
  }
  // The settings belong to the caller's organisation. An app that was never set up there ends here
  // too, with 500.
  const pluginsettings::DTO settings =
      TRY_OR(services.PluginSettings.GetPluginSettingByPluginID(c.Ctx(), c.OrgID, plugin->ID),
             c.JsonApiErr(http::StatusInternalServerError, "Failed to fetch plugin settings", error));
  pluginproxy::PluginProxy(proxyServices, pluginTransport, c, settings, plugin->Routes, GetProxyPath(c))
      .HandleRequest();
}

}  // namespace lumeris::api
