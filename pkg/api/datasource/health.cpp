#include "pkg/api/datasource/datasource.h"
#include "pkg/api/request/request.h"
#include "pkg/api/steps/plugins.h"
#include "pkg/models/validations.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/plugincontext/plugincontext.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/proxyutil/proxyutil.h"
#include "pkg/util/shortid.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

response::NormalResponse LoadFailed(const Error& error) {
  return response::For(
      error, "Unable to load datasource metadata",
      {{datasources::DataSourceAccessDeniedError, http::StatusForbidden, "Access denied to datasource"}});
}

}  // namespace

Response DataSourceAPI::CheckDatasourceHealth(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id", "id is invalid"));
  const datasources::DataSourcePtr found =
      TRY_OR(services.Cache.GetDatasource(c.Ctx(), id, c.User(), c.SkipCache), LoadFailed(error));
  return CheckHealthOf(c, *found);
}

Response DataSourceAPI::CheckDatasourceHealthWithUID(ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  if (!util::IsValidShortUID(uid)) {
    return response::Error(http::StatusBadRequest, "UID is invalid");
  }
  const datasources::DataSourcePtr found =
      TRY_OR(services.Cache.GetDatasourceByUID(c.Ctx(), uid, c.User(), c.SkipCache), LoadFailed(error));
  return CheckHealthOf(c, *found);
}

Response DataSourceAPI::CheckHealthOf(ReqContext& c, const datasources::DataSource& dataSource) const {
  std::optional<backend::PluginContext> context =
      TRY_OR(services.PluginContexts.GetWithDataSource(c.Ctx(), dataSource.Type, c.User(), dataSource),
             response::For(error, "Unable to get datasource model"));
  if (!context) {
    return response::Error(http::StatusInternalServerError, "Unable to find datasource plugin");
  }
  TRY_OR(services.Validator.Validate(dataSource.Url, &c.Req()),
         response::Error(http::StatusForbidden, "Access denied", error));

  backend::CheckHealthRequest request{
      .PluginContext = std::move(*context),
      .Headers = services.OAuthTokens.PassThruHeaders(c.Ctx(), dataSource, c.User()),
  };
  proxyutil::ClearCookieHeader(c.Req(), dataSource.AllowedCookies(), {services.Cfg.LoginCookieName});
  if (std::string cookies(c.Req().Header.Get("Cookie")); !cookies.empty()) {
    request.Headers["Cookie"] = std::move(cookies);
  }
  const backend::CheckHealthResult result =
      TRY_OR(services.PluginClient.CheckHealth(c.Ctx(), request), TranslatePluginRequestErrorToAPIError(error));
  return HealthResponse(result, http::StatusBadRequest);
}

}  // namespace lumeris::api
