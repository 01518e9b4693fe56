#pragma once

#include <string>
#include <vector>

#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/models.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; struct DataSource; }
namespace http { struct Request; }
namespace httpclient { class Provider; }
namespace models { class ReqContext; }
namespace oauthtoken { class OAuthTokenService; }
namespace setting { struct Cfg; }
namespace tokenprovider { class TokenCache; }
namespace tracing { class Tracer; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pluginproxy {

/// One request on its way to a data source, and back. Whatever it is made of must outlive it.
class DataSourceProxy {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const httpclient::Provider& HTTPClientProvider;
    const oauthtoken::OAuthTokenService& OAuthTokens;
    datasources::DataSourceService& DataSources;
    tracing::Tracer& Tracer;
    tokenprovider::TokenCache& Tokens;
  };

  /// Refuses the request, or forwards it with the data source's credentials in place of the caller's.
  void HandleRequest();

 private:
  friend Result<DataSourceProxy> NewDataSourceProxy(const Services& services, const models::ReqContext& c,
                                                    const datasources::DataSource& dataSource,
                                                    const std::vector<plugins::Route>& routes, std::string proxyPath);

  DataSourceProxy(const Services& services, const models::ReqContext& c, const datasources::DataSource& dataSource,
                  const std::vector<plugins::Route>& routes, std::string proxyPath, url::URL target);

  Result<> ValidateRequest();
  Result<> CheckWhiteList() const;

  void Direct(http::Request& request) const;
  bool SetPathAndQuery(http::Request& request) const;
  bool AddCredentials(http::Request& request) const;
  bool ApplyMatchedRoute(http::Request& request) const;

  const Services& services;
  const models::ReqContext& c;
  const datasources::DataSource& dataSource;
  const std::vector<plugins::Route>& routes;
  const std::string proxyPath;
  const url::URL target;
  const log::Logger logger;
  const plugins::Route* matchedRoute = nullptr;
};

/// `routes` are those of the data source's plug-in, and `proxyPath` is what the caller wants there, escaped. Fails as
/// `datasources::ValidateURL` does.
Result<DataSourceProxy> NewDataSourceProxy(const DataSourceProxy::Services& services, const models::ReqContext& c,
                                           const datasources::DataSource& dataSource,
                                           const std::vector<plugins::Route>& routes, std::string proxyPath);

}  // namespace lumeris::pluginproxy
