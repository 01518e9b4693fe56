#include "pkg/api/pluginproxy/plugin_proxy.h"

#include "base/http/transport.h"
#include "pkg/api/pluginproxy/forwarding.h"
#include "pkg/api/pluginproxy/matching.h"
#include "pkg/api/pluginproxy/route.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/proxyutil/reverse_proxy.h"
#include "pkg/util/url.h"

namespace lumeris::pluginproxy {

http::Sender NewPluginTransport(const setting::Cfg& cfg) {
  return http::NewTransport({.TLS = {.InsecureSkipVerify = cfg.PluginsAppsSkipVerifyTLS, .AllowRenegotiation = true}});
}

void PluginProxy::HandleRequest() {
  AppRoute found =
      TRY_OR(FindAppRoute(routes, c.Req().Method, proxyPath, c.OrgRole),
             c.JsonApiErr(error.Is(ErrRouteNotFound) ? http::StatusNotFound : http::StatusForbidden, error.Text()));
  matchedRoute = found.Route;
  proxyPath = std::move(found.Captured);

  const log::Logger logger = RequestLogger(c);
  const http::ReverseProxy proxy = proxyutil::NewReverseProxy(
      logger, [this](http::Request& request) { return Direct(request); }, {proxyutil::WithTransport(transport)});
  LogRequest(services.Cfg, c, "app", settings.PluginID);
  Forward(proxy, c, services.Tracer, services.Tracer.Start(c.Ctx(), "plugin reverse proxy"));
}

http::Direction PluginProxy::Direct(http::Request& request) const {
  const auto refuse = [this](std::string_view message, const Error& error) {
    c.JsonApiErr(http::StatusInternalServerError, message, error);
    return http::Direction::Answered;
  };
  TemplateData data{.JsonData = settings.JSONData.IsZero() ? json::Value::Object() : settings.JSONData.Interface()};
  data.SecureJsonData = TRY_OR(services.Secrets.DecryptJsonData(request.Context, settings.SecureJSONData),
                               refuse("Failed to decrypt plugin settings", error));
  const std::string address =
      TRY_OR(InterpolateString(matchedRoute->URL, data), refuse("Could not interpolate plugin route url", error));
  const url::URL target = TRY_OR(ParseFilledIn(address), refuse("Could not parse url", error));

  request.URL.Scheme = target.Scheme;
  request.URL.Host = target.Host;
  request.Host = target.Host;
  request.URL.Path = util::JoinURLFragments(target.Path, proxyPath);
  request.URL.RawPath.clear();
  request.Header.Del("Cookie");
  request.Header.Del("Set-Cookie");
  request.Header.Set("X-Zephrin-Context",
                     TRY_OR(json::Marshal(c.User()), refuse("failed to marshal context to json.", error)));
  ApplyUserHeader(services.Cfg, c, request);
  TRY_OR(AddHeaders(request.Header, *matchedRoute, data), refuse("Failed to render plugin headers", error));
  if (const Result<> set = SetBodyContent(request, *matchedRoute, data); !set) {
    RequestLogger(c).Error("Failed to set plugin route body content", "error", set.Err());
  }
  return http::Direction::Forward;
}

}  // namespace lumeris::pluginproxy
