#include "pkg/api/plugins/plugins.h"

#include "base/os/executable.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/plugins.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/plugin_settings.h"
#include "pkg/api/steps/plugins.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/plugins/client.h"
#include "pkg/plugins/error_resolver.h"
#include "pkg/plugins/installer.h"
#include "pkg/plugins/plugincontext/plugincontext.h"
#include "pkg/plugins/repo/errors.h"
#include "pkg/plugins/store.h"
#include "pkg/services/accesscontrol/checks.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/plugindashboards/plugindashboards.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using plugins::PluginPtr;
using response::Response;

constexpr const char* PluginID = ":pluginId";

/// What the query asks for. Any value but "0" and "1" filters nothing.
struct Filter {
  explicit Filter(const ReqContext& c)
      : type(c.Query("type")), enabled(c.Query("enabled")), embedded(c.Query("embedded")), core(c.Query("core")) {}

  bool Admits(const plugins::PluginDTO& plugin, const pluginsettings::InfoDTO* setting) const {
    const bool isCore = plugin.IsCorePlugin();
    return !(embedded == "0" && !plugin.IncludedInAppID.empty()) && !(core == "0" && isCore) &&
           !(core == "1" && !isCore) && (type.empty() || plugin.Type.String() == type) &&
           !(enabled == "1" && setting != nullptr && !setting->Enabled);
  }

  std::string type;
  std::string enabled;
  std::string embedded;
  std::string core;
};

}  // namespace

void PluginsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using API = PluginsAPI;
  using middleware::RequireOrgAdmin;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const std::string byID = plugins::Scopes.GetResourceScope(accesscontrol::Parameter(PluginID));

  routes.Group(
      "/api/plugins",
      [&](routing::RouteRegister& group) {
        group.Get("", Wrap(this, &API::GetPluginList));
        group.Get("/:pluginId/settings", Wrap(this, &API::GetPluginSettingByID));
        group.Get("/:pluginId/markdown/:name", Wrap(this, &API::GetPluginMarkdown));
        group.Get("/:pluginId/health", Wrap(this, &API::CheckHealth));
        group.Get("/errors", Wrap(this, &API::GetPluginErrorsList));
        if (services.Cfg.PluginAdminEnabled && !services.Cfg.PluginAdminExternalManageEnabled) {
          const web::Handler mayInstall = authorize(middleware::RequireServerAdmin, plugins::ActionInstall);
          group.Post("/:pluginId/install", mayInstall, Wrap(this, &API::InstallPlugin));
          group.Post("/:pluginId/uninstall", mayInstall, Wrap(this, &API::UninstallPlugin));
        }
        group.Get("/:pluginId/dashboards/", RequireOrgAdmin, Wrap(this, &API::GetPluginDashboards));
        group.Post("/:pluginId/settings", authorize(RequireOrgAdmin, {plugins::ActionWrite, byID}),
                   Wrap(this, &API::UpdatePluginSetting));
        group.Get("/:pluginId/metrics", RequireOrgAdmin, Wrap(this, &API::CollectPluginMetrics));
      },
      middleware::RequireSignedIn);
  routes.Get("/public/plugins/:pluginId/*", Wrap(this, &API::GetPluginAssets));
}

/// Where the front end begins with an app; empty without such a page.
std::string PluginsAPI::NavURL(const plugins::PluginDTO& plugin) const {
  return plugin.DefaultNavURL.empty() ? "" : path::Join(services.Cfg.AppSubURL, plugin.DefaultNavURL);
}

Response PluginsAPI::GetPluginList(ReqContext& c) const {
  const accesscontrol::AccessCheck hasAccess = accesscontrol::HasAccess(services.AccessControl, c);
  const auto orgAdmin = accesscontrol::ReqHasRole(roletype::RoleAdmin);
  const bool seesAll = c.HasRole(roletype::RoleAdmin) ||
                       hasAccess(orgAdmin, accesscontrol::EvalAny(datasources::ActionCreate, plugins::ActionInstall));
  const PluginSettingsByID settings = TRY_OR(PluginSettings(c.Ctx(), services.Plugins, services.Settings, c.OrgID),
                                             response::For(error, "Failed to get list of plugins"));

  const Filter filter(c);
  std::vector<PluginPtr> listed = services.Plugins.Plugins(c.Ctx());
  std::erase_if(listed, [&](const PluginPtr& plugin) {
    const auto setting = settings.find(plugin->ID);
    return plugin->BuiltIn || (plugin->State.String() == "alpha" && !services.Cfg.PluginsEnableAlpha) ||
           !filter.Admits(*plugin, setting != settings.end() ? &setting->second : nullptr) ||
           !(plugin->IsCorePlugin() || seesAll ||
             hasAccess(orgAdmin, {plugins::ActionWrite, plugins::Scopes.GetResourceScope(plugin->ID)}));
  });

  std::set<std::string> ids;
  for (const PluginPtr& plugin : listed) {
    ids.insert(plugin->ID);
  }
  std::map<std::string, accesscontrol::Metadata> metadata =
      GetMultiAccessControlMetadata(services.AccessControl, c, c.OrgID, plugins::Scopes.GetResourceScope(""), ids);

  dtos::PluginList list;
  for (const PluginPtr& plugin : listed) {
    dtos::PluginListItem& item = list.emplace_back(dtos::PluginListItem{.Name = plugin->Name,
                                                                        .Type = plugin->Type.String(),
                                                                        .Id = plugin->ID,
                                                                        .Info = plugin->Info,
                                                                        .Dependencies = plugin->Dependencies,
                                                                        .DefaultNavUrl = NavURL(*plugin),
                                                                        .Category = plugin->Category,
                                                                        .State = plugin->State,
                                                                        .Signature = plugin->Signature,
                                                                        .SignatureType = plugin->SignatureType,
                                                                        .SignatureOrg = plugin->SignatureOrg,
                                                                        .AccessControl = metadata[plugin->ID]});
    if (const auto setting = settings.find(plugin->ID); setting != settings.end()) {
      item.Enabled = setting->second.Enabled;
      item.Pinned = setting->second.Pinned;
    }
    if (item.DefaultNavUrl.empty() || !item.Enabled) {
      item.DefaultNavUrl = text::Concat(services.Cfg.AppSubURL, "/plugins/", plugin->ID, "/");
    }
  }
  dtos::Sort(list);
  return response::JSON(http::StatusOK, list);
}

Response PluginsAPI::GetPluginSettingByID(ReqContext& c) const {
  const PluginPtr plugin = services.Plugins.Plugin(c.Ctx(), request::Param(c, PluginID));
  if (!plugin) {
    return response::Error(http::StatusNotFound, "Plugin not found, no installed plugin with that id");
  }
  if (plugin->IsApp() &&
      !accesscontrol::HasAccess(services.AccessControl, c)(
          accesscontrol::FallbackSignedIn, {plugins::ActionAppAccess, plugins::Scopes.GetResourceScope(plugin->ID)})) {
    return response::Error(http::StatusForbidden, "Access Denied");
  }
  const bool isOn = plugin->IsApp() && plugin->AutoEnabled;
  dtos::PluginSetting shown{.Name = plugin->Name,
                            .Type = plugin->Type.String(),
                            .Id = plugin->ID,
                            .Enabled = isOn,
                            .Pinned = isOn,
                            .Module = plugin->Module,
                            .BaseUrl = plugin->BaseURL,
                            .Info = plugin->Info,
                            .Includes = plugin->Includes,
                            .Dependencies = plugin->Dependencies,
                            .DefaultNavUrl = NavURL(*plugin),
                            .State = plugin->State,
                            .Signature = plugin->Signature,
                            .SignatureType = plugin->SignatureType,
                            .SignatureOrg = plugin->SignatureOrg};
  const Result<pluginsettings::DTO> stored = services.Settings.GetPluginSettingByPluginID(c.Ctx(), c.OrgID, plugin->ID);
  if (stored) {
    shown.Enabled = stored->Enabled;
    shown.Pinned = stored->Pinned;
    shown.JsonData = stored->JSONData;
    // Secure settings are saved by name, so those that can't be read now are not lost.
    for (const auto& [name, value] : services.Settings.DecryptedValues(*stored).Or({})) {
      if (!value.empty()) {
        shown.SecureJsonFields[name] = true;
      }
    }
  } else if (!stored.Is(pluginsettings::PluginSettingNotFoundError)) {
    return response::Error(http::StatusInternalServerError, "Failed to get plugin settings");
  }
  return response::JSON(http::StatusOK, shown);
}

Response PluginsAPI::UpdatePluginSetting(ReqContext& c) const {
  auto command = TRY(request::Bound<dtos::UpdatePluginSettingCmd>(c));
  if (!command.JsonData.IsZero() && !command.JsonData.Interface().IsObject()) {
    return response::Error(http::StatusBadRequest, request::BadRequestData, errors::New("jsonData is no object"));
  }
  const std::string& pluginID = request::Param(c, PluginID);
  if (!services.Plugins.Plugin(c.Ctx(), pluginID)) {
    return response::Error(http::StatusNotFound, "Plugin not installed");
  }
  TRY_OR(services.Settings.UpdatePluginSetting(c.Ctx(), {.Enabled = command.Enabled,
                                                         .Pinned = command.Pinned,
                                                         .JSONData = std::move(command.JsonData),
                                                         .SecureJSONData = std::move(command.SecureJsonData),
                                                         .PluginVersion = std::move(command.PluginVersion),
                                                         .PluginID = pluginID,
                                                         .OrgID = c.OrgID}),
         response::For(error, "Failed to update plugin setting"));
  return response::Success("Plugin settings updated");
}

Response PluginsAPI::GetPluginDashboards(ReqContext& c) const {
  const Result<std::vector<plugindashboards::PluginDashboard>> dashboards =
      services.Dashboards.ListPluginDashboards(c.Ctx(), c.OrgID, request::Param(c, PluginID));
  if (dashboards) {
    return response::JSON(http::StatusOK, *dashboards);
  }
  if (const auto* unknown = dashboards.Err().As<plugins::NotFoundError>()) {
    return response::Error(http::StatusNotFound, unknown->Text());
  }
  return response::For(dashboards.Err(), "Failed to get plugin dashboards");
}

Response PluginsAPI::GetPluginErrorsList(ReqContext&) const {
  return response::JSON(http::StatusOK, services.Errors.PluginErrors());
}

Response PluginsAPI::CheckHealth(ReqContext& c) const {
  std::optional<backend::PluginContext> context =
      TRY_OR(services.Contexts.Get(c.Ctx(), request::Param(c, PluginID), c.User()),
             response::For(error, "Failed to get plugin settings"));
  if (!context) {
    return response::Error(http::StatusNotFound, "Plugin not found");
  }
  const backend::CheckHealthResult result =
      TRY_OR(services.Client.CheckHealth(c.Ctx(), {.PluginContext = std::move(*context)}),
             TranslatePluginRequestErrorToAPIError(error));
  return HealthResponse(result, http::StatusServiceUnavailable);
}

Response PluginsAPI::CollectPluginMetrics(ReqContext& c) const {
  backend::CollectMetricsResult result =
      TRY_OR(services.Client.CollectMetrics(c.Ctx(), {.PluginContext = {.PluginID = request::Param(c, PluginID)}}),
             TranslatePluginRequestErrorToAPIError(error));
  return response::Respond(http::StatusOK, std::move(result.PrometheusMetrics)).SetHeader("Content-Type", "text/plain");
}

Response PluginsAPI::InstallPlugin(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::InstallPluginCommand>(c));
  const Result<> installed = services.Installer.Add(
      c.Ctx(), request::Param(c, PluginID), command.Version,
      {.ZephrinVersion = services.Cfg.BuildVersion, .OS = "linux", .Arch = std::string(os::Architecture)});
  if (installed) {
    return response::JSON(http::StatusOK, "");
  }
  const Error& error = installed.Err();
  if (error.As<plugins::DuplicateError>() != nullptr) {
    return response::Error(http::StatusConflict, "Plugin already installed", error);
  }
  if (error.As<plugins::repo::ErrVersionUnsupported>() != nullptr) {
    return response::Error(http::StatusConflict, "Plugin version not supported", error);
  }
  if (error.As<plugins::repo::ErrVersionNotFound>() != nullptr) {
    return response::Error(http::StatusNotFound, "Plugin version not found", error);
  }
  if (const auto* refusal = error.As<plugins::repo::Response4xxError>()) {
    return response::Error(refusal->StatusCode, refusal->Message, error);
  }
  return response::For(
      error, "Failed to install plugin",
      {{plugins::ErrInstallCorePlugin, http::StatusForbidden, "Cannot install or change a Core plugin"}});
}

Response PluginsAPI::UninstallPlugin(ReqContext& c) const {
  TRY_OR(services.Installer.Remove(c.Ctx(), request::Param(c, PluginID)),
         response::For(error, "Failed to uninstall plugin",
                       {{plugins::ErrPluginNotInstalled, http::StatusNotFound, "Plugin not installed"},
                        {plugins::ErrUninstallCorePlugin, http::StatusForbidden, "Cannot uninstall a Core plugin"},
                        {plugins::ErrUninstallOutsideOfPluginDir, http::StatusForbidden,
                         "Cannot uninstall a plugin outside of the plugins directory"}}));
  return response::JSON(http::StatusOK, "");
}

}  // namespace lumeris::api
