#include "pkg/api/pluginproxy/ds_proxy.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/api/pluginproxy/forwarding.h"
#include "pkg/api/pluginproxy/matching.h"
#include "pkg/api/pluginproxy/route.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/validation.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/proxyutil/proxyutil.h"
#include "pkg/util/proxyutil/reverse_proxy.h"
#include "pkg/util/url.h"

namespace lumeris::pluginproxy {
namespace {

constexpr std::string_view AuthenticationFailed = "Authentication to data source failed";
constexpr uint64_t MaxLoggedBody = 1 << 20;

/// The browser would take a 401 for the end of its own session.
Result<> ReplaceUnauthorized(const log::Logger& logger, http::Response& response) {
  if (response.StatusCode != http::StatusUnauthorized) {
    return {};
  }
  io::LimitedReader start(*response.Body, MaxLoggedBody);
  const std::string body =
      TRY_OR(io::ReadAll(start), errors::Format("failed to read data source response body: %w", error));
  logger.Info(AuthenticationFailed, "body", body, "statusCode", response.StatusCode);
  response = {.StatusCode = http::StatusBadRequest,
              .Status = "400 Bad Request",
              .Body = std::make_unique<io::StringReader>(std::string(AuthenticationFailed)),
              .ContentLength = static_cast<int64_t>(AuthenticationFailed.size())};
  return {};
}

void DescribePanel(const tracing::ScopedSpan& span, const http::Header& header) {
  if (!span->IsRecording()) {
    return;
  }
  for (const auto& [name, field] : {std::pair("panel_id", "X-Panel-Id"), {"dashboard_id", "X-Dashboard-Id"}}) {
    if (const Result<int64_t> id = text::ParseInt(header.Get(field))) {
      span->SetAttributes(name, *id);
    }
  }
}

}  // namespace

DataSourceProxy::DataSourceProxy(const Services& services, const models::ReqContext& c,
                                 const datasources::DataSource& dataSource, const std::vector<plugins::Route>& routes,
                                 std::string proxyPath, url::URL target)
    : services(services),
      c(c),
      dataSource(dataSource),
      routes(routes),
      proxyPath(std::move(proxyPath)),
      target(std::move(target)),
      logger(RequestLogger(c)) {}

Result<DataSourceProxy> NewDataSourceProxy(const DataSourceProxy::Services& services, const models::ReqContext& c,
                                           const datasources::DataSource& dataSource,
                                           const std::vector<plugins::Route>& routes, std::string proxyPath) {
  url::URL target = TRY(datasources::ValidateURL(dataSource.Type, dataSource.Url));
  return DataSourceProxy(services, c, dataSource, routes, std::move(proxyPath), std::move(target));
}

void DataSourceProxy::HandleRequest() {
  TRY_OR(ValidateRequest(), c.JsonApiErr(http::StatusForbidden, error.Text()));
  const http::Sender transport =
      TRY_OR(services.DataSources.GetHTTPTransport(c.Ctx(), dataSource, services.HTTPClientProvider, {}),
             c.JsonApiErr(http::StatusBadRequest, "Unable to load TLS certificate", error));
  const auto direct = [this](http::Request& request) {
    Direct(request);
    return http::Direction::Forward;
  };
  const auto modify = [this](http::Response& response) { return ReplaceUnauthorized(logger, response); };
  const http::ReverseProxy proxy = proxyutil::NewReverseProxy(
      logger, direct, {proxyutil::WithTransport(transport), proxyutil::WithModifyResponse(modify)});

  LogRequest(services.Cfg, c, "datasource", dataSource.Type);
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "datasource reverse proxy");
  span->SetAttributes("datasource_name", dataSource.Name);
  span->SetAttributes("datasource_type", dataSource.Type);
  DescribePanel(span, c.Req().Header);
  Forward(proxy, c, services.Tracer, span);
}

Result<> DataSourceProxy::ValidateRequest() {
  TRY(CheckWhiteList());
  const std::string& method = c.Req().Method;
  if (dataSource.Type == "elasticsearch") {
    if (method == "DELETE") {
      return errors::New("deletes not allowed on proxied Elasticsearch datasource");
    }
    if (method == "PUT") {
      return errors::New("puts not allowed on proxied Elasticsearch datasource");
    }
    if (method == "POST" && proxyPath != "_msearch") {
      return errors::New("posts not allowed on proxied Elasticsearch datasource except on /_msearch");
    }
  }
  matchedRoute = TRY(FindRoute(routes, method, proxyPath, c.OrgRole));
  const bool changes = method == "DELETE" || method == "PUT" || method == "POST";
  if (matchedRoute == nullptr && changes && dataSource.Type == "prometheus") {
    return errors::Format("non allow-listed %ss not allowed on proxied Prometheus datasource", method);
  }
  return {};
}

Result<> DataSourceProxy::CheckWhiteList() const {
  const auto& allowed = services.Cfg.DataProxyWhiteList;
  if (!target.Host.empty() && !allowed.empty() && !allowed.contains(target.Host)) {
    return errors::New("Data proxy hostname and ip are not included in whitelist");
  }
  return {};
}

/// When a step fails, that is logged, and the request goes out as it is by then.
void DataSourceProxy::Direct(http::Request& request) const {
  request.URL.Scheme = target.Scheme;
  request.URL.Host = target.Host;
  request.Host = target.Host;
  ApplyUserHeader(services.Cfg, c, request);
  proxyutil::ClearCookieHeader(request, dataSource.AllowedCookies(), {services.Cfg.LoginCookieName});
  request.Header.Set("User-Agent", text::Concat("Zephrin/", services.Cfg.BuildVersion));
  if (SetPathAndQuery(request) && AddCredentials(request) && ApplyMatchedRoute(request)) {
    for (const auto& [name, value] : services.OAuthTokens.PassThruHeaders(request.Context, dataSource, c.User())) {
      request.Header.Set(name, value);
    }
  }
}

bool DataSourceProxy::SetPathAndQuery(http::Request& request) const {
  std::string path = proxyPath;
  if (dataSource.Type == "influxdb_08" || dataSource.Type == "influxdb") {
    const std::string password = TRY_OR(services.DataSources.DecryptedPassword(request.Context, dataSource),
                                        (logger.Error("Error interpolating proxy url", "error", error), false));
    url::Values query = request.URL.Query();
    if (dataSource.Type == "influxdb_08") {
      path = text::Concat("db/", url::PathEscape(dataSource.Database), "/", proxyPath);
      query.Add("u", dataSource.User);
      query.Add("p", password);
    } else if (!dataSource.BasicAuth) {
      request.SetBasicAuth(dataSource.User, password);
    }
    request.URL.RawQuery = query.Encode();
  }
  const std::string rawPath = util::JoinURLFragments(target.EscapedPath(), path);
  TRY_OR(request.URL.SetEscapedPath(rawPath),
         (logger.Error("Failed to unescape raw path", "rawPath", rawPath, "error", error), false));
  return true;
}

bool DataSourceProxy::AddCredentials(http::Request& request) const {
  if (dataSource.BasicAuth) {
    const std::string password = TRY_OR(services.DataSources.DecryptedBasicAuthPassword(request.Context, dataSource),
                                        (logger.Error("Error interpolating proxy url", "error", error), false));
    request.SetBasicAuth(dataSource.BasicAuthUser, password);
  }
  if (const std::string own(request.Header.Get("X-DS-Authorization")); !own.empty()) {
    request.Header.Del("X-DS-Authorization");
    request.Header.Set("Authorization", own);
  }
  return true;
}

bool DataSourceProxy::ApplyMatchedRoute(http::Request& request) const {
  DSInfo info{.ID = dataSource.Id, .Updated = dataSource.Updated, .Settings = {.JsonData = json::Value::Object()}};
  if (!dataSource.JsonData.IsZero()) {
    info.Settings.JsonData = TRY_OR(
        dataSource.JsonData.Map(),
        (logger.Error("Failed to get json data as map", "jsonData", dataSource.JsonData, "error", error), false));
  }
  if (matchedRoute != nullptr) {
    info.Settings.SecureJsonData = TRY_OR(services.DataSources.DecryptedValues(request.Context, dataSource),
                                          (logger.Error("Error interpolating proxy url", "error", error), false));
    ApplyRoute(services.Cfg, services.Tokens, request, proxyPath, *matchedRoute, info);
  }
  return true;
}

}  // namespace lumeris::pluginproxy
