#include "pkg/services/datasourceproxy/datasourceproxy.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/req_context.h"
#include "pkg/models/validations.h"
#include "pkg/plugins/store.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/setting/redaction.h"
#include "pkg/util/shortid.h"
#include "pkg/web/params.h"

namespace lumeris::datasourceproxy {
namespace {

void ToAPIError(const models::ReqContext& c, const Error& error) {
  if (error.Is(datasources::DataSourceAccessDeniedError)) {
    c.JsonApiErr(http::StatusForbidden, "Access denied to datasource", error);
  } else if (error.Is(datasources::DataSourceNotFoundError)) {
    c.JsonApiErr(http::StatusNotFound, "Unable to find datasource", error);
  } else {
    c.JsonApiErr(http::StatusInternalServerError, "Unable to load datasource meta data", error);
  }
}

std::string GetProxyPath(const models::ReqContext& c) {
  const std::string escaped = c.Req().URL.EscapedPath();
  std::string_view path = escaped;
  if (text::ConsumePrefix(path, "/api/datasources/proxy/")) {
    const text::Halves id = text::Cut(path, "/");
    path = url::PathUnescape(id.Before).Or("") == "uid" ? text::Cut(id.After, "/").After : id.After;
  }
  return std::string(path);
}

}  // namespace

DataSourceProxyService::DataSourceProxyService(const Dependencies& dependencies)
    : dependencies(dependencies),
      tokens(dependencies.Clock),
      proxyServices{.Cfg = dependencies.Cfg,
                    .HTTPClientProvider = dependencies.HTTPClientProvider,
                    .OAuthTokens = dependencies.OAuthTokenService,
                    .DataSources = dependencies.DataSourcesService,
                    .Tracer = dependencies.Tracer,
                    .Tokens = tokens} {}

void DataSourceProxyService::ProxyDataSourceRequest(models::ReqContext& c) {
  const int64_t id =
      TRY_OR(text::ParseInt(web::Params(c.Req())[":id"]), c.JsonApiErr(http::StatusBadRequest, "id is invalid", error));
  ProxyDatasourceRequestWithID(c, id);
}

void DataSourceProxyService::ProxyDatasourceRequestWithID(models::ReqContext& c, int64_t id) {
  c.TimeRequest(dependencies.Metrics.ApiDataproxyRequestAll);
  const datasources::DataSourcePtr found =
      TRY_OR(dependencies.DataSourceCache.GetDatasource(c.Ctx(), id, c.User(), c.SkipCache), ToAPIError(c, error));
  ProxyDatasourceRequest(c, *found);
}

void DataSourceProxyService::ProxyDatasourceRequestWithUID(models::ReqContext& c, std::string_view uid) {
  c.TimeRequest(dependencies.Metrics.ApiDataproxyRequestAll);
  if (uid.empty()) {
    uid = web::Params(c.Req())[":uid"];
  }
  if (!util::IsValidShortUID(uid)) {
    c.JsonApiErr(http::StatusBadRequest, "UID is invalid");
    return;
  }
  const datasources::DataSourcePtr found = TRY_OR(
      dependencies.DataSourceCache.GetDatasourceByUID(c.Ctx(), uid, c.User(), c.SkipCache), ToAPIError(c, error));
  ProxyDatasourceRequest(c, *found);
}

void DataSourceProxyService::ProxyDatasourceRequest(models::ReqContext& c, const datasources::DataSource& dataSource) {
  TRY_OR(dependencies.PluginRequestValidator.Validate(dataSource.Url, &c.Req()),
         c.JsonApiErr(http::StatusForbidden, "Access denied", error));
  const plugins::PluginPtr plugin = dependencies.PluginStore.Plugin(c.Ctx(), dataSource.Type);
  if (!plugin) {
    c.JsonApiErr(http::StatusNotFound, "Unable to find datasource plugin");
    return;
  }
  pluginproxy::DataSourceProxy proxy = TRY_OR(
      pluginproxy::NewDataSourceProxy(proxyServices, c, dataSource, plugin->Routes, GetProxyPath(c)),
      c.JsonApiErr(http::StatusBadRequest,
                   text::Format("Invalid data source URL: %q", setting::RedactedValue("url", dataSource.Url)), error));
  proxy.HandleRequest();
}

}  // namespace lumeris::datasourceproxy
