#include "pkg/services/query/queryimpl/query.h"

#include "base/http/cookie.h"
#include "base/http/request.h"
#include "base/tasks/clock.h"
#include "base/time/duration_text.h"
#include "pkg/expr/data_source.h"
#include "pkg/expr/service.h"
#include "pkg/infra/httpclient/httpclientprovider/forwarding.h"
#include "pkg/models/validations.h"
#include "pkg/plugins/client.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/oauthtoken/oauth_token.h"
#include "pkg/services/publicdashboards/queries/queries.h"
#include "pkg/services/query/errors.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/allowance.h"
#include "pkg/tsdb/legacydata/time_range.h"
#include "pkg/util/proxyutil/proxyutil.h"
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::query {
namespace {

using datasources::DataSource;
using datasources::DataSourcePtr;

/// The server's own data source, which every organisation has without storing it.
constexpr std::string_view ConsoleUID = "zephrin";

DataSourcePtr ExpressionDataSource() {
  return std::make_shared<const DataSource>(DataSource{.Id = expr::DatasourceID,
                                                       .Name = std::string(expr::DatasourceUID),
                                                       .Type = std::string(expr::DatasourceUID),
                                                       .JsonData = simplejson::New(),
                                                       .Uid = std::string(expr::DatasourceUID)});
}

DataSourcePtr ConsoleDataSource(int64_t orgID) {
  return std::make_shared<const DataSource>(DataSource{.Id = -1,
                                                       .OrgId = orgID,
                                                       .Name = "-- Lumeris --",
                                                       .Type = std::string(ConsoleUID),
                                                       .JsonData = simplejson::New(),
                                                       .Uid = std::string(ConsoleUID)});
}

backend::User BackendUser(const user::SignedInUser& user) {
  return {.Login = user.Login, .Name = user.Name, .Email = user.Email, .Role = std::string(user.OrgRole.String())};
}

}  // namespace

/// What one data source gets of the caller's cookies and tokens.
struct ServiceImpl::Forwarded {
  /// For the back end to read, and for the HTTP requests that it makes in this process.
  std::map<std::string, std::string> Headers;
  std::vector<httpclient::Middleware> Middlewares;
};

ServiceImpl::ServiceImpl(const Dependencies& dependencies) : dependencies(dependencies) {
  logger.Info("Query Service initialization");
}

Result<backend::QueryDataResponse> ServiceImpl::QueryData(const Context& ctx, const user::SignedInUser& user,
                                                          bool skipCache, const dtos::MetricRequest& request,
                                                          bool handleExpressions) {
  ParsedRequest parsed = TRY(ParseMetricRequest(ctx, user, skipCache, request));
  return handleExpressions && parsed.HasExpression ? HandleExpressions(ctx, user, std::move(parsed))
                                                   : HandleQueryData(ctx, user, std::move(parsed));
}

Result<backend::QueryDataResponse> ServiceImpl::QueryDataMultipleSources(const Context& ctx,
                                                                         const user::SignedInUser& user, bool skipCache,
                                                                         const dtos::MetricRequest& request,
                                                                         bool handleExpressions) {
  std::vector<std::vector<simplejson::Json>> groups = queries::GroupQueriesByDataSource(request.Queries);
  if (groups.size() == 1 || queries::HasExpressionQuery(request.Queries)) {
    return QueryData(ctx, user, skipCache, request, handleExpressions);
  }
  const Context shared = tsdb::WithAllowance(ctx);
  backend::QueryDataResponse merged;
  for (std::vector<simplejson::Json>& group : groups) {
    backend::QueryDataResponse answer =
        TRY(QueryData(shared, user, skipCache, request.CloneWithQueries(std::move(group)), handleExpressions));
    answer.Responses.merge(merged.Responses);
    merged = std::move(answer);
  }
  return merged;
}

Result<ServiceImpl::ParsedRequest> ServiceImpl::ParseMetricRequest(const Context& ctx, const user::SignedInUser& user,
                                                                   bool skipCache,
                                                                   const dtos::MetricRequest& request) const {
  if (request.Queries.empty()) {
    return ErrNoQueriesFound.Errorf("no queries found");
  }
  const legacydata::DataTimeRange range = legacydata::NewDataTimeRange(request.From, request.To, dependencies.Clock);
  const backend::TimeRange timeRange{.From = range.GetFromAsTimeUTC(), .To = range.GetToAsTimeUTC()};

  ParsedRequest parsed{.HTTPRequest = request.HTTPRequest};
  History history;
  for (const simplejson::Json& query : request.Queries) {
    DataSourcePtr dataSource = TRY(GetDataSourceFromQuery(ctx, user, skipCache, query, history));
    history[dataSource->Uid] = dataSource;
    parsed.HasExpression |= expr::IsDataSource(dataSource->Uid);
    logger.Debug("Processing metrics query", "query", query);
    std::string json = TRY(query.Encode());
    parsed.Queries.push_back({.DataSource = std::move(dataSource),
                              .Query = {.RefID = query.Get("refId").MustString("A"),
                                        .QueryType = query.Get("queryType").MustString(),
                                        .MaxDataPoints = query.Get("maxDataPoints").MustInt64(100),
                                        .Interval = SpanOf(query.Get("intervalMs").MustInt64(1000), 1ms),
                                        .TimeRange = timeRange,
                                        .JSON = std::move(json)}});
  }
  if (!parsed.HasExpression && history.size() > 1) {
    return ErrMultipleDatasources.Errorf("all queries must use the same datasource");
  }
  return parsed;
}

Result<DataSourcePtr> ServiceImpl::GetDataSourceFromQuery(const Context& ctx, const user::SignedInUser& user,
                                                          bool skipCache, const simplejson::Json& query,
                                                          const History& history) const {
  const std::string uid = queries::GetDataSourceUidFromJson(query);
  if (const auto known = history.find(uid); !uid.empty() && known != history.end()) {
    return known->second;
  }
  if (expr::IsDataSource(uid)) {
    return ExpressionDataSource();
  }
  if (uid == ConsoleUID) {
    return ConsoleDataSource(user.OrgID);
  }
  if (const int64_t id = query.Get("datasourceId").MustInt64(); id > 0) {
    return dependencies.DataSourceCache.GetDatasource(ctx, id, user, skipCache);
  }
  if (!uid.empty()) {
    return dependencies.DataSourceCache.GetDatasourceByUID(ctx, uid, user, skipCache);
  }
  return ErrInvalidDatasourceID.Errorf("invalid data source identifier");
}

Result<backend::QueryDataResponse> ServiceImpl::HandleQueryData(const Context& ctx, const user::SignedInUser& user,
                                                                ParsedRequest parsed) const {
  const DataSource& dataSource = *parsed.Queries.front().DataSource;
  TRY_OR(dependencies.Validator.Validate(dataSource.Url, nullptr), datasources::DataSourceAccessDeniedError);

  Forwarded forwarded;
  if (parsed.HTTPRequest != nullptr) {
    ForwardCookies(*parsed.HTTPRequest, dataSource.AllowedCookies(), forwarded);
  }
  ForwardIdentity(ctx, user, dataSource, forwarded);

  backend::QueryDataRequest request;
  request.PluginContext.OrgID = dataSource.OrgId;
  request.PluginContext.PluginID = dataSource.Type;
  request.PluginContext.User = BackendUser(user);
  request.PluginContext.DataSourceInstanceSettings =
      TRY(expr::InstanceSettings(ctx, dependencies.DataSources, dataSource));
  request.Headers = std::move(forwarded.Headers);
  for (ParsedQuery& query : parsed.Queries) {
    request.Queries.push_back(std::move(query.Query));
  }
  return dependencies.PluginClient.QueryData(
      backend::httpclient::WithContextualMiddleware(ctx, std::move(forwarded.Middlewares)), request);
}

Result<backend::QueryDataResponse> ServiceImpl::HandleExpressions(const Context& ctx, const user::SignedInUser& user,
                                                                  ParsedRequest parsed) const {
  std::map<std::string_view, expr::QueryDataRequestEnricher> enrichers;
  const auto enricherFor = [&](const DataSource& dataSource) -> expr::QueryDataRequestEnricher {
    if (parsed.HTTPRequest == nullptr || expr::IsDataSource(dataSource.Uid)) {
      return nullptr;
    }
    expr::QueryDataRequestEnricher& enricher = enrichers[dataSource.Uid];
    if (!enricher) {
      const auto forwarded = std::make_shared<Forwarded>();
      if (std::vector<std::string> allowed = dataSource.AllowedCookies(); !allowed.empty()) {
        ForwardCookies(*parsed.HTTPRequest, std::move(allowed), *forwarded);
      }
      ForwardIdentity(ctx, user, dataSource, *forwarded);
      enricher = [forwarded](const Context& asking, backend::QueryDataRequest& request) {
        request.Headers.insert(forwarded->Headers.begin(), forwarded->Headers.end());
        return backend::httpclient::WithContextualMiddleware(asking, forwarded->Middlewares);
      };
    }
    return enricher;
  };

  expr::Request request{.OrgId = user.OrgID, .User = BackendUser(user)};
  for (ParsedQuery& query : parsed.Queries) {
    request.Queries.push_back({.RefID = std::move(query.Query.RefID),
                               .QueryType = std::move(query.Query.QueryType),
                               .TimeRange = query.Query.TimeRange,
                               .DataSource = query.DataSource,
                               .JSON = std::move(query.Query.JSON),
                               .QueryEnricher = enricherFor(*query.DataSource)});
  }
  return TRY_OR(dependencies.Expressions.TransformData(ctx, request),
                errors::Format("expression request error: %w", error));
}

void ServiceImpl::ForwardCookies(const http::Request& incoming, std::vector<std::string> allowed,
                                 Forwarded& forwarded) const {
  const std::vector<std::string> skipped{dependencies.Cfg.LoginCookieName};
  std::vector<http::Cookie> cookies;
  if (!allowed.empty()) {
    // The incoming request stays as it is, for other data sources may be allowed other cookies.
    http::Request kept;
    for (const std::string_view value : incoming.Header.Values("Cookie")) {
      kept.Header.Add("Cookie", value);
    }
    proxyutil::ClearCookieHeader(kept, allowed, skipped);
    cookies = http::ReadCookies(kept.Header);
    if (std::string header(kept.Header.Get("Cookie")); !header.empty()) {
      forwarded.Headers["Cookie"] = std::move(header);
    }
  }
  forwarded.Middlewares.push_back(
      httpclientprovider::ForwardedCookiesMiddleware(std::move(cookies), std::move(allowed), skipped));
}

void ServiceImpl::ForwardIdentity(const Context& ctx, const user::SignedInUser& user, const DataSource& dataSource,
                                  Forwarded& forwarded) const {
  if (!dependencies.OAuthTokens.IsOAuthPassThruEnabled(dataSource)) {
    return;
  }
  const std::optional<oauth2::Token> token = dependencies.OAuthTokens.GetCurrentOAuthToken(ctx, &user);
  if (!token) {
    return;
  }
  forwarded.Headers["Authorization"] = token->Authorization();
  if (!token->IDToken().empty()) {
    forwarded.Headers["X-ID-Token"] = token->IDToken();
  }
  forwarded.Middlewares.push_back(httpclientprovider::ForwardedOAuthIdentityMiddleware(token));
}

}  // namespace lumeris::query
