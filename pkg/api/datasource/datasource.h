#pragma once

#include "pkg/api/dtos/datasource.h"
#include "pkg/api/response/or_answer.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/datasources/datasources.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace datasources::permissions { class DatasourcePermissionsService; }
namespace live { class Service; }
namespace models { class PluginRequestValidator; }
namespace oauthtoken { class OAuthTokenService; }
namespace plugincontext { class Provider; }
namespace plugins { class Client; class Store; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The data sources of the caller's organisation, and whether they are in good health.
class DataSourceAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    quota::Service& Quotas;
    datasources::DataSourceService& DataSources;
    datasources::CacheService& Cache;
    datasources::permissions::DatasourcePermissionsService& Filter;
    const plugins::Store& Plugins;
    plugins::Client& PluginClient;
    plugincontext::Provider& PluginContexts;
    const models::PluginRequestValidator& Validator;
    const oauthtoken::OAuthTokenService& OAuthTokens;
    live::Service& Live;
  };

  explicit DataSourceAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetDataSources(models::ReqContext& c) const;
  response::Response GetDataSourceById(models::ReqContext& c) const;
  response::Response GetDataSourceByUID(models::ReqContext& c) const;
  response::Response GetDataSourceByName(models::ReqContext& c) const;
  response::Response GetDataSourceIdByName(models::ReqContext& c) const;
  response::Response AddDataSource(models::ReqContext& c) const;
  response::Response UpdateDataSourceByID(models::ReqContext& c) const;
  response::Response UpdateDataSourceByUID(models::ReqContext& c) const;
  response::Response DeleteDataSourceById(models::ReqContext& c) const;
  response::Response DeleteDataSourceByUID(models::ReqContext& c) const;
  response::Response DeleteDataSourceByName(models::ReqContext& c) const;
  response::Response CheckDatasourceHealth(models::ReqContext& c) const;
  response::Response CheckDatasourceHealthWithUID(models::ReqContext& c) const;

  response::OrAnswer<datasources::DataSource> GetByName(const models::ReqContext& c) const;
  response::OrAnswer<datasources::UpdateDataSourceCommand> UpdateCommand(models::ReqContext& c) const;
  response::Response Update(const models::ReqContext& c, const datasources::DataSource& stored,
                            datasources::UpdateDataSourceCommand command) const;
  response::OrAnswer<> Delete(const models::ReqContext& c, const datasources::DataSource& stored,
                              datasources::DeleteDataSourceCommand command) const;
  response::OrAnswer<> CheckURL(std::string_view type, std::string_view url) const;
  response::OrAnswer<> CheckHeaders(const simplejson::Json& jsonData, std::string_view messageOfFailure) const;
  response::Response CheckHealthOf(models::ReqContext& c, const datasources::DataSource& dataSource) const;

  dtos::DataSource Shown(const Context& ctx, const datasources::DataSource& dataSource) const;
  dtos::DataSource ShownWithMetadata(const models::ReqContext& c, const datasources::DataSource& dataSource) const;

  const Services services;
  const log::Logger logger = log::New("datasources");
};

}  // namespace lumeris::api
