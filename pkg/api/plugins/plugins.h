#pragma once

#include <optional>

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace plugincontext { class Provider; }
namespace plugindashboards { class Service; }
namespace plugins { class Client; class ErrorResolver; class Installer; class Store; struct PluginDTO; }
namespace pluginsettings { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The plug-ins of the server, what the caller's organisation has set for them, and the files that they bring along.
class PluginsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    const plugins::Store& Plugins;
    const plugins::ErrorResolver& Errors;
    plugins::Client& Client;
    plugincontext::Provider& Contexts;
    pluginsettings::Service& Settings;
    plugindashboards::Service& Dashboards;
    plugins::Installer& Installer;
  };

  explicit PluginsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetPluginList(models::ReqContext& c) const;
  response::Response GetPluginSettingByID(models::ReqContext& c) const;
  response::Response UpdatePluginSetting(models::ReqContext& c) const;
  response::Response GetPluginDashboards(models::ReqContext& c) const;
  response::Response GetPluginErrorsList(models::ReqContext& c) const;
  response::Response CheckHealth(models::ReqContext& c) const;
  response::Response CollectPluginMetrics(models::ReqContext& c) const;
  response::Response InstallPlugin(models::ReqContext& c) const;
  response::Response UninstallPlugin(models::ReqContext& c) const;

  // files.cpp
  response::Response GetPluginMarkdown(models::ReqContext& c) const;
  void GetPluginAssets(models::ReqContext& c) const;
  Result<std::string> PluginMarkdown(const Context& ctx, std::string_view pluginID, std::string_view name) const;

  std::string NavURL(const plugins::PluginDTO& plugin) const;

  const Services services;
  const log::Logger logger = log::New("http.server");
};

}  // namespace lumeris::api
