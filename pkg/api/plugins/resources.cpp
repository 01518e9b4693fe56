#include "pkg/api/plugins/resources.h"

#include "base/http/proxy/reverse_proxy.h"
#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/validations.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/plugincontext/plugincontext.h"
#include "pkg/plugins/store.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/proxyutil/proxyutil.h"
#include "pkg/util/shortid.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

/// The part of a data source's settings that names the caller's cookies for its back end.
struct KeptCookies {
  std::vector<std::string> KeepCookies;
};
DESCRIBE(KeptCookies, FIELD(KeepCookies, .json = "keepCookies"));

/// Passes a back end's answer on to the caller, each piece as it comes.
class AnswerWriter final : public backend::CallResourceResponseSender {
 public:
  AnswerWriter(const ReqContext& c, const log::Logger& logger) : c(c), logger(logger) {}

  /// Whether the status is out, so that nothing else can be answered.
  bool HasBegun() const { return hasBegun; }

  Result<> Send(const backend::CallResourceResponse& piece) override {
    TRY_OR(c.Ctx().Check(), errors::New("cancelled", error));
    if (!hasBegun) {
      TRY(Begin(piece));
    }
    if (const Result<> written = c.Resp().Write(piece.Body); !written) {
      logger.Error("Failed to write resource response", "err", written.Err());
      return written;
    }
    c.Resp().Flush();
    return {};
  }

 private:
  Result<> Begin(const backend::CallResourceResponse& first) {
    if (first.Status < http::StatusOK || first.Status > 599) {
      return errors::Format("invalid status %d in resource response", first.Status);
    }
    http::Header header;
    for (const auto& [name, values] : first.Headers) {
      for (const std::string& value : values) {
        header.Add(name, value);
      }
    }
    // The length follows from the pieces, and the server chooses the transfer encoding.
    http::RemoveHopByHop(header);
    header.Del("Content-Length");
    header.Del("Set-Cookie");
    if (!header.Has("Content-Type") && first.Status != http::StatusNoContent) {
      header.Set("Content-Type", "application/json");
    }
    for (const auto& [name, value] : header) {
      c.Resp().Header().Add(name, value);
    }
    proxyutil::SetProxyResponseHeaders(c.Resp().Header());
    c.Resp().WriteHeader(static_cast<int>(first.Status));
    hasBegun = true;
    return {};
  }

  const ReqContext& c;
  const log::Logger& logger;
  bool hasBegun = false;
};

response::NormalResponse HandleCallResourceError(const Error& error) {
  return response::For(error, "Failed to call resource",
                       {{backendplugin::PluginUnavailableError, http::StatusServiceUnavailable, "Plugin unavailable"},
                        {backendplugin::MethodNotImplementedError, http::StatusNotFound, "Not found"}});
}

response::NormalResponse LoadFailed(const Error& error) {
  return response::For(
      error, "Unable to load datasource meta data",
      {{datasources::DataSourceAccessDeniedError, http::StatusForbidden, "Access denied to datasource"}});
}

response::NormalResponse SettingsFailed(const Error& error) {
  return response::For(error, "Failed to get plugin settings");
}

response::NormalResponse PluginNotFound() {
  return response::Error(http::StatusNotFound, "Plugin not found");
}

}  // namespace

void PluginResourcesAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using API = PluginResourcesAPI;
  using middleware::RequireSignedIn;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const web::Handler mayOpen =
      authorize(RequireSignedIn,
                {plugins::ActionAppAccess, plugins::Scopes.GetResourceScope(accesscontrol::Parameter(":pluginId"))});
  const web::Handler mayQuery = authorize(RequireSignedIn, datasources::ActionQuery);

  routes.Group(
      "/api",
      [&](routing::RouteRegister& group) {
        for (const std::string_view rest : {"", "/*"}) {
          group.Any(text::Concat("/plugins/:pluginId/resources", rest), mayOpen, Wrap(this, &API::CallResource));
          group.Any(text::Concat("/datasources/:id/resources", rest), mayQuery,
                    Wrap(this, &API::CallDatasourceResource));
          group.Any(text::Concat("/datasources/uid/:uid/resources", rest), mayQuery,
                    Wrap(this, &API::CallDatasourceResourceWithUID));
        }
      },
      RequireSignedIn);
}

Response PluginResourcesAPI::CallResource(ReqContext& c) const {
  std::optional<backend::PluginContext> context =
      TRY_OR(services.Contexts.Get(c.Ctx(), request::Param(c, ":pluginId"), c.User()), SettingsFailed(error));
  if (!context) {
    return PluginNotFound();
  }
  return MakePluginResourceRequest(c, c.Req(), *std::move(context), {});
}

Response PluginResourcesAPI::CallDatasourceResource(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id", "id is invalid"));
  const datasources::DataSourcePtr found =
      TRY_OR(services.DataSources.GetDatasource(c.Ctx(), id, c.User(), c.SkipCache), LoadFailed(error));
  return CallPluginResourceWithDataSource(c, *found);
}

Response PluginResourcesAPI::CallDatasourceResourceWithUID(ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  if (!util::IsValidShortUID(uid)) {
    return response::Error(http::StatusBadRequest, "UID is invalid");
  }
  const datasources::DataSourcePtr found =
      TRY_OR(services.DataSources.GetDatasourceByUID(c.Ctx(), uid, c.User(), c.SkipCache), LoadFailed(error));
  return CallPluginResourceWithDataSource(c, *found);
}

Response PluginResourcesAPI::CallPluginResourceWithDataSource(ReqContext& c,
                                                              const datasources::DataSource& dataSource) const {
  const plugins::PluginPtr plugin = services.Plugins.Plugin(c.Ctx(), dataSource.Type);
  if (!plugin) {
    return response::Error(http::StatusInternalServerError, "Unable to find datasource plugin");
  }
  std::optional<backend::PluginContext> context =
      TRY_OR(services.Contexts.GetWithDataSource(c.Ctx(), plugin->ID, c.User(), dataSource), SettingsFailed(error));
  if (!context) {
    return PluginNotFound();
  }
  TRY_OR(services.Validator.Validate(dataSource.Url, &c.Req()),
         response::Error(http::StatusForbidden, "Access denied", error));

  http::Request request = c.Req();
  for (const auto& [name, value] : services.OAuthTokens.PassThruHeaders(c.Ctx(), dataSource, c.User())) {
    request.Header.Add(name, value);
  }
  KeptCookies kept;
  if (const Result<> read = json::FromValue(dataSource.JsonData, kept); !read) {
    logger.Warn("failed to unpack JSONData in datasource instance settings", "err", read.Err());
    kept = {};
  }
  return MakePluginResourceRequest(c, std::move(request), *std::move(context), kept.KeepCookies);
}

Response PluginResourcesAPI::MakePluginResourceRequest(ReqContext& c, http::Request request,
                                                       backend::PluginContext context,
                                                       const std::vector<std::string>& keptCookies) const {
  if (const auto* credentials = contexthandler::AuthHTTPHeaderListFromContext(request.Context)) {
    for (const std::string& name : credentials->Items) {
      request.Header.Del(name);
    }
  }
  proxyutil::ClearCookieHeader(request, keptCookies, {services.Cfg.LoginCookieName});
  proxyutil::PrepareProxyRequest(request);
  request.Header.Del("Referer");         // The page's address may hold the token that signs the caller in.
  request.Header.Del("X-Zephrin-User");  // Data sources believe what it says, and here it comes from the caller.

  const url::URL target{.Path = request::Param(c, "*"), .RawQuery = request.URL.RawQuery};
  backend::CallResourceRequest call{
      .PluginContext = std::move(context), .Path = target.Path, .Method = request.Method, .URL = target.String()};
  for (const auto& [name, value] : request.Header) {
    call.Headers[std::string(name)].emplace_back(value);
  }
  call.Body =
      TRY_OR(web::ReadBody(request), HandleCallResourceError(errors::Format("failed to read request body: %w", error)));

  AnswerWriter answer(c, logger);
  const Result<> called = services.Client.CallResource(c.Ctx(), call, answer);
  if (!answer.HasBegun()) {
    return HandleCallResourceError(called ? errors::New("received empty resource response") : called.Err());
  }
  if (!called) {
    // An answer that ends here must not look complete.
    if (!c.Ctx().IsDone()) {
      logger.Error("Failed to call resource", "err", called.Err());
    }
    c.Abort();
  }
  return {};
}

}  // namespace lumeris::api
