#pragma once

#include "base/http/request.h"
#include "pkg/api/response/or_answer.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/datasources/datasources.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace backend { struct PluginContext; }
namespace models { class PluginRequestValidator; }
namespace oauthtoken { class OAuthTokenService; }
namespace plugincontext { class Provider; }
namespace plugins { class Client; class Store; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// HTTP resources that back ends serve themselves: those of plug-ins, and those of data sources.
class PluginResourcesAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    const plugins::Store& Plugins;
    plugins::Client& Client;
    plugincontext::Provider& Contexts;
    datasources::CacheService& DataSources;
    const models::PluginRequestValidator& Validator;
    const oauthtoken::OAuthTokenService& OAuthTokens;
  };

  explicit PluginResourcesAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response CallResource(models::ReqContext& c) const;
  response::Response CallDatasourceResource(models::ReqContext& c) const;
  response::Response CallDatasourceResourceWithUID(models::ReqContext& c) const;

  response::Response CallPluginResourceWithDataSource(models::ReqContext& c,
                                                      const datasources::DataSource& dataSource) const;

  /// `request` is a copy of the caller's with what the back end is told besides.
  response::Response MakePluginResourceRequest(models::ReqContext& c, http::Request request,
                                               backend::PluginContext context,
                                               const std::vector<std::string>& keptCookies) const;

  const Services services;
  const log::Logger logger = log::New("http.server");
};

}  // namespace lumeris::api
