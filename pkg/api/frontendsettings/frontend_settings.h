#pragma once

#include "pkg/api/dtos/frontend_settings.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/store.h"

// clang-format off
namespace lumeris {
namespace datasources { struct DataSource; class DataSourceService; }
namespace datasources::permissions { class DatasourcePermissionsService; }
namespace featuremgmt { class FeatureCatalogue; }
namespace models { class ReqContext; }
namespace pluginsettings { class Service; }
namespace rendering { class Service; }
namespace routing { class RouteRegister; }
namespace secrets::kvstore { class RemotePlugin; }
namespace setting { struct Cfg; }
namespace thumbs { class Service; }
namespace updatechecker { class ZephrinService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// What the front end is told about the server, for each caller anew.
class FrontendSettingsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const featuremgmt::FeatureCatalogue& Features;
    const plugins::Store& Plugins;
    pluginsettings::Service& PluginSettings;
    datasources::DataSourceService& DataSources;
    datasources::permissions::DatasourcePermissionsService& Filter;
    const secrets::kvstore::RemotePlugin& SecretsPlugin;
    const updatechecker::ZephrinService& UpdateChecker;
    const rendering::Service& RenderService;
    thumbs::Service& Previews;
  };

  explicit FrontendSettingsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

  /// In a public view, all data sources are shown as if the browser reached them through the server: their addresses
  /// and passwords are for members only.
  Result<dtos::FrontendSettings> GetFrontendSettingsMap(const models::ReqContext& c) const;

 private:
  /// Apps, data sources and panels, by id.
  struct EnabledPlugins {
    std::map<std::string, plugins::PluginPtr> Apps;
    std::map<std::string, plugins::PluginPtr> DataSources;
    std::map<std::string, plugins::PluginPtr> Panels;
  };

  void GetFrontendSettings(models::ReqContext& c) const;
  Result<EnabledPlugins> GetEnabledPlugins(const Context& ctx, int64_t orgID) const;
  Result<std::vector<datasources::DataSource>> QueryableDataSources(const models::ReqContext& c) const;
  Result<> AddFSDataSources(const models::ReqContext& c, const EnabledPlugins& enabled,
                            dtos::FrontendSettings& settings) const;
  Result<> AddDirectAccess(const Context& ctx, const datasources::DataSource& dataSource,
                           plugins::DataSourceDTO& entry) const;
  void AddPanels(const EnabledPlugins& enabled, dtos::FrontendSettings& settings) const;
  dtos::FrontendBuildInfo BuildInfo(const models::ReqContext& c) const;

  const Services services;
  const log::Logger logger = log::New("http.server");
};

}  // namespace lumeris::api
