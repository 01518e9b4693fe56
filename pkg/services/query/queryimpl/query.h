#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/query/query.h"

// clang-format off
namespace lumeris {
namespace expr { class Service; }
namespace http { struct Cookie; }
namespace models { class PluginRequestValidator; }
namespace oauthtoken { class OAuthTokenService; }
namespace plugins { class Client; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::query {

class ServiceImpl final : public Service {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    datasources::CacheService& DataSourceCache;
    const expr::Service& Expressions;
    const models::PluginRequestValidator& Validator;
    datasources::DataSourceService& DataSources;
    plugins::Client& PluginClient;
    const oauthtoken::OAuthTokenService& OAuthTokens;
    const tasks::Clock& Clock;
  };

  explicit ServiceImpl(const Dependencies& dependencies);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const user::SignedInUser& user, bool skipCache,
                                               const dtos::MetricRequest& request, bool handleExpressions) override;
  Result<backend::QueryDataResponse> QueryDataMultipleSources(const Context& ctx, const user::SignedInUser& user,
                                                              bool skipCache, const dtos::MetricRequest& request,
                                                              bool handleExpressions) override;

 private:
  struct ParsedQuery {
    datasources::DataSourcePtr DataSource;
    backend::DataQuery Query;
  };
  struct ParsedRequest {
    bool HasExpression = false;
    std::vector<ParsedQuery> Queries;
    const http::Request* HTTPRequest = nullptr;
  };
  /// By uid: those that the queries so far have named.
  using History = std::map<std::string, datasources::DataSourcePtr, std::less<>>;
  struct Forwarded;

  Result<ParsedRequest> ParseMetricRequest(const Context& ctx, const user::SignedInUser& user, bool skipCache,
                                           const dtos::MetricRequest& request) const;
  Result<datasources::DataSourcePtr> GetDataSourceFromQuery(const Context& ctx, const user::SignedInUser& user,
                                                            bool skipCache, const simplejson::Json& query,
                                                            const History& history) const;

  Result<backend::QueryDataResponse> HandleQueryData(const Context& ctx, const user::SignedInUser& user,
                                                     ParsedRequest parsed) const;
  Result<backend::QueryDataResponse> HandleExpressions(const Context& ctx, const user::SignedInUser& user,
                                                       ParsedRequest parsed) const;

  void ForwardCookies(const http::Request& incoming, std::vector<std::string> allowed, Forwarded& forwarded) const;
  void ForwardIdentity(const Context& ctx, const user::SignedInUser& user, const datasources::DataSource& dataSource,
                       Forwarded& forwarded) const;

  const Dependencies dependencies;
  const log::Logger logger = log::New("query_data");
};

}  // namespace lumeris::query
