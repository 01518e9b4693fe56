#pragma once

#include <string_view>

#include "pkg/api/pluginproxy/ds_proxy.h"
#include "plugin-sdk/google/tokenprovider/token_provider.h"

// clang-format off
namespace lumeris {
namespace datasources { class CacheService; }
namespace metrics { class Catalogue; }
namespace models { class PluginRequestValidator; }
namespace plugins { class Store; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::datasourceproxy {

/// Leads requests to the data sources of the caller's organisation. Each method answers the request, and takes the path
/// for the data source from its URL: what follows "/api/datasources/proxy/ID", or else all of it. Safe to use from any
/// thread.
class DataSourceProxyService {
 public:
  struct Dependencies {
    datasources::CacheService& DataSourceCache;
    const models::PluginRequestValidator& PluginRequestValidator;
    const plugins::Store& PluginStore;
    const setting::Cfg& Cfg;
    const httpclient::Provider& HTTPClientProvider;
    const oauthtoken::OAuthTokenService& OAuthTokenService;
    datasources::DataSourceService& DataSourcesService;
    tracing::Tracer& Tracer;
    metrics::Catalogue& Metrics;
    const tasks::Clock& Clock;
  };

  explicit DataSourceProxyService(const Dependencies& dependencies);

  /// To the one that the route's ":id" names.
  void ProxyDataSourceRequest(models::ReqContext& c);
  void ProxyDatasourceRequestWithID(models::ReqContext& c, int64_t id);
  /// An empty uid stands for the route's ":uid".
  void ProxyDatasourceRequestWithUID(models::ReqContext& c, std::string_view uid);

 private:
  void ProxyDatasourceRequest(models::ReqContext& c, const datasources::DataSource& dataSource);

  const Dependencies dependencies;
  tokenprovider::TokenCache tokens;
  const pluginproxy::DataSourceProxy::Services proxyServices;
};

}  // namespace lumeris::datasourceproxy
