/*
 * Builds the settings that the browser side works with, from scratch for each request.
 * GetFrontendSettings hands the request to GetFrontendSettingsMap, which loads the organisation's
 * plug-ins first, copies the server's configuration into the result, and then adds data sources
 * and panels with the help of those plug-ins. What a data source tells about its address and
 * credentials depends on the access mode in force for this caller. The methods are const and keep
 * nothing between calls; a failed lookup of plug-in settings, data sources or passwords ends the
 * whole build with an error.
 */
#include "pkg/api/frontendsettings/frontend_settings.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "base/time/duration.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/plugin_settings.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/featuremgmt/catalogue.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/secrets/kvstore/remote_plugin.h"
#include "pkg/services/thumbs/service.h"
#include "pkg/services/updatechecker/zephrin.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using datasources::DataSource;
using models::ReqContext;
using plugins::PluginPtr;

// Reported as the default when no listed data source claims to be one, so the field is not left
// empty.
constexpr std::string_view NoDefaultDataSource = "-- Ardentix lumeris --";

/// The data source that the server is itself.
constexpr std::string_view BuiltInDataSource = "-- Lumeris --";
// Given, with the UID below, to the built-in plug-in whose name is BuiltInDataSource; other
// built-in plug-ins get neither.
constexpr int64_t BuiltInDataSourceID = -1;
constexpr std::string_view BuiltInDataSourceUID = "zephrin";

// The mode decides two things in AddFSDataSources: whether the URL is a path on this server or the
// stored address, and whether credentials are added to the entry.
const datasources::DsAccess AccessProxy{"proxy"};
const datasources::DsAccess AccessDirect{"direct"};

// The rank is the place in the list, counted from 1: "timeseries" gives 1 and "text" gives 14. An
// id that isn't listed gets 100, which puts it behind the 17 known ones. Inserting a name shifts
// the rank of those after it.
int64_t GetPanelSort(std::string_view id) {
  constexpr std::string_view Order[] = {"timeseries",     "barchart",   "stat",     "gauge",          "bargauge",
                                        "table",          "singlestat", "piechart", "state-timeline", "heatmap",
                                        "status-history", "histogram",  "graph",    "text",           "alertlist",
                                        "dashlist",       "news"};
  constexpr int64_t Last = 100;
  const auto* const found = std::ranges::find(Order, id);
  return found != std::end(Order) ? found - Order + 1 : Last;
}

// The result is shared so that many data sources of one type can point to the same object instead
// of each holding a copy.
std::shared_ptr<const plugins::PluginMetaDTO> MetaOf(const plugins::PluginDTO& plugin) {
  return std::make_shared<plugins::PluginMetaDTO>(
      plugins::PluginMetaDTO{{plugin}, plugin.Signature, plugin.Module, plugin.BaseURL});
}

// A section that doesn't set "enabled" counts as switched on, because the fallback is true.
bool IsSwitchedOn(const setting::Cfg& cfg, std::string_view section) {
  return cfg.SectionWithEnvOverrides(section).Key("enabled").MustBool(true);
}

}  // namespace

// The sign-in check runs ahead of the handler, so a caller it turns away never causes the settings
// to be built.
void FrontendSettingsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  routes.Get("/api/frontend/settings/", middleware::RequireSignedIn,
             routing::Wrap(this, &FrontendSettingsAPI::GetFrontendSettings));
}

// An error from anywhere in the build becomes a 400 with one fixed message, and no partial
// settings are sent.
void FrontendSettingsAPI::GetFrontendSettings(ReqContext& c) const {
  c.JSON(http::StatusOK, TRY_OR(GetFrontendSettingsMap(c),
                                c.JsonApiErr(http::StatusBadRequest, "Failed to get frontend settings", error)));
}

Result<FrontendSettingsAPI::EnabledPlugins> FrontendSettingsAPI::GetEnabledPlugins(const Context& ctx,
                                                                                   int64_t orgID) const {
  const PluginSettingsByID settings = TRY(PluginSettings(ctx, services.Plugins, services.PluginSettings, orgID));
  EnabledPlugins enabled;
  // Each plug-in type is paired with the map it fills, so one loop serves all three. The maps hold
  // pointers to the store's plug-ins, and emplace keeps the first if an id comes twice within a
  // type.
  for (const auto& [type, plugins] :
       {std::pair(plugins::TypeApp, &enabled.Apps), std::pair(plugins::TypeDataSource, &enabled.DataSources),
        std::pair(plugins::TypePanel, &enabled.Panels)}) {
    for (PluginPtr& plugin : services.Plugins.Plugins(ctx, {type})) {
      if (settings.contains(plugin->ID)) {
        plugins->emplace(plugin->ID, plugin);
      }
    }
  }
  return enabled;
}

Result<std::vector<DataSource>> FrontendSettingsAPI::QueryableDataSources(const ReqContext& c) const {
  // Without an organisation there is nothing to look up, so the store is not asked and the caller
  // sees just the built-in data sources.
  if (c.OrgID == 0) {
    return std::vector<DataSource>();
  }
  std::vector<DataSource> all = TRY(services.DataSources.GetDataSources(
      c.Ctx(), {.OrgId = c.OrgID, .DataSourceLimit = services.Cfg.DataSourceLimit}));
  // The unfiltered list has to outlive this call, since it is what gets returned if the filter
  // turns out not to be implemented.
  Result<std::vector<DataSource>> filtered =
      services.Filter.FilterDatasourcesBasedOnQueryPermissions(c.Ctx(), c.User(), all);
  // A filter that isn't implemented means no restriction, and the full list stands. Other errors
  // are passed on as they are, so a filter that broke doesn't end up showing everything.
  return filtered.Is(datasources::permissions::FilterNotImplementedError) ? std::move(all) : std::move(filtered);
}

Result<> FrontendSettingsAPI::AddFSDataSources(const ReqContext& c, const EnabledPlugins& enabled,
                                               dtos::FrontendSettings& settings) const {
  // Built-in data sources come first, since they keep their names against stored ones.
  for (const PluginPtr& plugin : services.Plugins.Plugins(c.Ctx(), {plugins::TypeDataSource})) {
    if (plugin->BuiltIn) {
      // The type here is the plug-in's kind, "datasource", whereas a stored data source below
      // carries the id of its plug-in, such as "prometheus". URL and access mode stay unset.
      plugins::DataSourceDTO entry{.Type = plugin->Type.String(),
                                   .Name = plugin->Name,
                                   .PluginMeta = MetaOf(*plugin),
                                   .JSONData = json::Value::Object()};
      if (plugin->Name == BuiltInDataSource) {
        entry.ID = BuiltInDataSourceID;
        entry.UID = BuiltInDataSourceUID;
      }
      // If two built-in plug-ins share a name, the later one replaces the earlier. Stored data
      // sources go in with try_emplace below and can't do that.
      settings.Datasources.insert_or_assign(plugin->Name, std::move(entry));
    }
  }

  // Each plug-in's description is built once and shared by its data sources. The keys are views of
  // the keys in enabled.DataSources, which outlives this map; a view of dataSource.Type would
  // dangle if the list went away first.
  std::map<std::string_view, std::shared_ptr<const plugins::PluginMetaDTO>> metaByType;
  for (const DataSource& dataSource : TRY(QueryableDataSources(c))) {
    const auto plugin = enabled.DataSources.find(dataSource.Type);
    // A data source whose plug-in isn't among the loaded ones is logged and left out; the
    // remaining ones are still listed.
    if (plugin == enabled.DataSources.end()) {
      logger.Error("Could not find plugin definition for data source", "datasource_type", dataSource.Type);
      continue;
    }
    auto& meta = metaByType[plugin->first];
    if (!meta) {
      meta = MetaOf(*plugin->second);
    }
    // The mode that counts from here on. A public view is forced to "proxy" whatever is stored, so
    // the code below must test this variable and not dataSource.Access, or addresses and passwords
    // would reach the public.
    const datasources::DsAccess access = c.IsPublicDashboardView ? AccessProxy : dataSource.Access;
    // With access "proxy" and id 7 the URL is "/api/datasources/proxy/7", and the stored address
    // stays on the server. Otherwise the stored address goes out unchanged. Absent JSON data
    // becomes an empty object.
    plugins::DataSourceDTO entry{
        .ID = dataSource.Id,
        .UID = dataSource.Uid,
        .Type = dataSource.Type,
        .Name = dataSource.Name,
        .PluginMeta = meta,
        .URL = access == AccessProxy ? text::Format("/api/datasources/proxy/%d", dataSource.Id) : dataSource.Url,
        .IsDefault = dataSource.IsDefault,
        .Access = access.String(),
        .Preload = plugin->second->Preload,
        .Module = plugin->second->Module,
        .JSONData = dataSource.JsonData.MustMap(json::Value::Object()),
        .ReadOnly = dataSource.ReadOnly};
    // Comes after the URL is set, because it may append to it. A public view never gets here, as
    // its mode is "proxy".
    if (access == AccessDirect) {
      TRY(AddDirectAccess(c.Ctx(), dataSource, entry));
    }
    // These two types get the database name in either mode. The type "influxdb_08" isn't among
    // them: it has the name put into its URL instead, when access is direct.
    if (dataSource.Type == "influxdb" || dataSource.Type == "elasticsearch") {
      entry.Database = dataSource.Database;
    }
    // The public view is tested first, so that a Prometheus source doesn't get its address added
    // there. A "directUrl" that was stored with the data source is removed too. Both branches edit
    // a deep copy, which keeps the change out of the JSON the entry was filled from.
    if (c.IsPublicDashboardView) {
      entry.JSONData = entry.JSONData.DeepCopy();
      entry.JSONData.Erase("directUrl");
    } else if (dataSource.Type == "prometheus") {
      // A signed-in view gets the real address of Prometheus even when access is "proxy" and the
      // URL above is a relay path.
      entry.JSONData = entry.JSONData.DeepCopy();
      entry.JSONData.Set("directUrl", dataSource.Url);
    }
    // The first entry under a name stays. A stored source called "-- Lumeris --" therefore gives
    // way to the built-in one, and since it isn't new it can't become the default either. Among
    // several marked as default, the first in the list wins.
    const bool isNew = settings.Datasources.try_emplace(dataSource.Name, std::move(entry)).second;
    if (isNew && dataSource.IsDefault && settings.DefaultDatasource.empty()) {
      settings.DefaultDatasource = dataSource.Name;
    }
  }
  if (settings.DefaultDatasource.empty()) {
    settings.DefaultDatasource = NoDefaultDataSource;
  }
  return {};
}

// Fills in what a browser needs to log in to the data source by itself. Everything set here is
// sent to the caller, so it must be called for direct access alone. A password that can't be
// decrypted fails the whole settings request.
Result<> FrontendSettingsAPI::AddDirectAccess(const Context& ctx, const DataSource& dataSource,
                                              plugins::DataSourceDTO& entry) const {
  if (dataSource.BasicAuth) {
    const std::string password = TRY(services.DataSources.DecryptedBasicAuthPassword(ctx, dataSource));
    // This is the ready-made header value of HTTP basic authentication: user "bob" with password
    // "open" gives "Basic Ym9iOm9wZW4=".
    entry.BasicAuth = "Basic " + crypto::Base64Encode(text::Concat(dataSource.BasicAuthUser, ":", password));
  }
  // Set for every direct source, with or without basic authentication.
  entry.WithCredentials = dataSource.WithCredentials;
  const bool isOldInflux = dataSource.Type == "influxdb_08";
  // The user and password of the database itself go out for the two InfluxDB types; other types
  // get no such login.
  if (isOldInflux || dataSource.Type == "influxdb") {
    entry.Username = dataSource.User;
    entry.Password = TRY(services.DataSources.DecryptedPassword(ctx, dataSource));
  }
  if (isOldInflux) {
    entry.URL += "/db/" + dataSource.Database;
  }
  return {};
}

// A panel in the "alpha" state is left out unless the configuration allows such plug-ins. The map
// is keyed by id; the order for display travels in Sort.
void FrontendSettingsAPI::AddPanels(const EnabledPlugins& enabled, dtos::FrontendSettings& settings) const {
  for (const auto& [id, panel] : enabled.Panels) {
    if (panel->State.String() == "alpha" && !services.Cfg.PluginsEnableAlpha) {
      continue;
    }
    settings.Panels.emplace(id, plugins::PanelDTO{.ID = id,
                                                  .Name = panel->Name,
                                                  .Info = panel->Info,
                                                  .HideFromList = panel->HideFromList,
                                                  .Sort = GetPanelSort(id),
                                                  .SkipDataQuery = panel->SkipDataQuery,
                                                  .ReleaseState = panel->State,
                                                  .BaseURL = panel->BaseURL,
                                                  .Signature = panel->Signature,
                                                  .Module = panel->Module});
  }
}

// The version is hidden when the configuration asks for it and the caller isn't signed in; a
// signed-in user sees it regardless.
dtos::FrontendBuildInfo FrontendSettingsAPI::BuildInfo(const ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  dtos::FrontendBuildInfo info{.HideVersion = cfg.AnonymousHideVersion && !c.IsSignedIn,
                               .LatestVersion = services.UpdateChecker.LatestVersion(),
                               .HasUpdate = services.UpdateChecker.UpdateAvailable(),
                               .Env = setting::Process().Env};
  // When hidden, version, commit and build stamp keep their initial values, so they appear as
  // empty or zero rather than as an error.
  if (!info.HideVersion) {
    info.Version = cfg.BuildVersion;
    info.Commit = cfg.BuildCommit;
    info.Buildstamp = cfg.BuildStamp;
  }
  return info;
}

Result<dtos::FrontendSettings> FrontendSettingsAPI::GetFrontendSettingsMap(const ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  // Loaded once and passed to the steps below, so apps, data sources and panels all go by the same
  // set of plug-ins.
  const EnabledPlugins enabled = TRY(GetEnabledPlugins(c.Ctx(), c.OrgID));

  // C++ wants these initialisers in the order of the members' declaration. Some values are
  // derived: creating organisations needs the option plus a signed-in caller, or a server admin; a
  // limit of 0 live connections means off, and any other number on; external plug-in management
  // also needs plug-in administration. An error from the secrets plug-in counts as "not enabled"
  // and doesn't fail the request. DefaultDatasource is left empty here, which AddFSDataSources
  // relies on.
  dtos::FrontendSettings settings{
      .MinRefreshInterval = cfg.MinRefreshInterval,
      .EnableAutoRefresh = cfg.AutoRefreshEnabled,
      .AppUrl = cfg.AppURL,
      .AppSubUrl = cfg.AppSubURL,
      .AllowOrgCreate = (cfg.AllowUserOrgCreate && c.IsSignedIn) || c.IsZephrinAdmin,
      .AuthProxyEnabled = cfg.AuthProxyEnabled,
      .LdapEnabled = cfg.LDAPEnabled,
      .JwtHeaderName = cfg.JWTAuthHeaderName,
      .JwtUrlLogin = cfg.JWTAuthURLLogin,
      .AlertingEnabled = cfg.LegacyAlerting.Enabled,
      .AlertingErrorOrTimeout = cfg.LegacyAlerting.ErrorOrTimeout,
      .AlertingNoDataOrNullValues = cfg.LegacyAlerting.NoDataOrNullValues,
      .AlertingMinInterval = cfg.LegacyAlerting.MinIntervalSeconds,
      .LiveEnabled = cfg.LiveMaxConnections != 0,
      .AutoAssignOrg = cfg.AutoAssignOrg,
      .VerifyEmailEnabled = cfg.VerifyEmailEnabled,
      .SigV4AuthEnabled = cfg.SigV4AuthEnabled,
      .AzureAuthEnabled = cfg.AzureAuthEnabled,
      .RbacEnabled = cfg.RBACEnabled,
      .ExploreEnabled = cfg.ExploreEnabled,
      .HelpEnabled = cfg.HelpEnabled,
      .ProfileEnabled = cfg.ProfileEnabled,
      .QueryHistoryEnabled = cfg.QueryHistoryEnabled,
      .GoogleAnalyticsId = cfg.GoogleAnalyticsId,
      .GoogleAnalytics4Id = cfg.GoogleAnalytics4Id,
      .RudderstackWriteKey = cfg.RudderstackWriteKey,
      .RudderstackDataPlaneUrl = cfg.RudderstackDataPlaneUrl,
      .RudderstackSdkUrl = cfg.RudderstackSdkUrl,
      .RudderstackConfigUrl = cfg.RudderstackConfigUrl,
      .FeedbackLinksEnabled = cfg.FeedbackLinksEnabled,
      .ApplicationInsightsConnectionString = cfg.ApplicationInsightsConnectionString,
      .ApplicationInsightsEndpointUrl = cfg.ApplicationInsightsEndpointUrl,
      .DisableLoginForm = cfg.DisableLoginForm,
      .DisableUserSignUp = !cfg.AllowUserSignUp,
      .LoginHint = cfg.LoginHint,
      .PasswordHint = cfg.PasswordHint,
      .ExternalUserMngInfo = cfg.ExternalUserManageInfo,
      .ExternalUserMngLinkUrl = cfg.ExternalUserManageLinkUrl,
      .ExternalUserMngLinkName = cfg.ExternalUserManageLinkName,
      .ViewersCanEdit = cfg.ViewersCanEdit,
      .AngularSupportEnabled = cfg.AngularSupportEnabled,
      .EditorsCanAdmin = cfg.EditorsCanAdmin,
      .DisableSanitizeHtml = cfg.DisableSanitizeHtml,
      .Auth = {.OAuthSkipOrgRoleUpdateSync = cfg.OAuthSkipOrgRoleUpdateSync,
               .SAMLSkipOrgRoleSync =
                   cfg.SectionWithEnvOverrides("auth.saml").Key("skip_org_role_sync").MustBool(false),
               .LDAPSkipOrgRoleSync = cfg.LDAPSkipOrgRoleSync,
               .DisableSyncLock = cfg.DisableSyncLock},
      .BuildInfo = BuildInfo(c),
      .FeatureToggles = services.Features.GetEnabled(),
      .RendererAvailable = services.RenderService.IsAvailable(c.Ctx()),
      .RendererVersion = services.RenderService.Version(),
      .DashboardPreviews = services.Previews.GetDashboardPreviewsSetupSettings(c.Ctx()),
      .SecretsManagerPluginEnabled = services.SecretsPlugin.EvaluateRemoteSecretsPlugin(c.Ctx()).Ok(),
      .Http2Enabled = cfg.Protocol == setting::Scheme::HTTP2,
      .Sentry = cfg.Sentry,
      .ZephrinJavascriptAgent = cfg.ZephrinJavascriptAgent,
      .PluginCatalogURL = cfg.PluginCatalogURL,
      .PluginAdminEnabled = cfg.PluginAdminEnabled,
      .PluginAdminExternalManageEnabled = cfg.PluginAdminEnabled && cfg.PluginAdminExternalManageEnabled,
      .PluginCatalogHiddenPlugins = cfg.PluginCatalogHiddenPlugins,
      .ExpressionsEnabled = cfg.ExpressionsEnabled,
      .AwsAllowedAuthProviders = cfg.AWSAllowedAuthProviders,
      .AwsAssumeRoleEnabled = cfg.AWSAssumeRoleEnabled,
      .Azure = {.Cloud = cfg.Azure.Cloud, .ManagedIdentityEnabled = cfg.Azure.ManagedIdentityEnabled},
      .Caching = {.Enabled = IsSwitchedOn(cfg, "caching")},
      .RecordedQueries = {.Enabled = IsSwitchedOn(cfg, "recorded_queries")},
      .Reporting = {.Enabled = IsSwitchedOn(cfg, "reporting")},
      .UnifiedAlertingEnabled = cfg.UnifiedAlerting.Enabled,
      .UnifiedAlerting = {.MinInterval = FormatDuration(cfg.UnifiedAlerting.MinInterval)},
      .GeomapDefaultBaseLayerConfig = cfg.GeomapDefaultBaseLayerConfig,
      .GeomapDisableCustomBaseLayer = !cfg.GeomapEnableCustomBaseLayers};
  // Apps come in the order of their ids, as the map is sorted. Those that don't ask for preloading
  // are skipped.
  for (const auto& [id, app] : enabled.Apps) {
    if (app->Preload) {
      settings.PluginsToPreload.push_back({.Path = app->Module, .Version = app->Info.Version});
    }
  }
  // The one step after the initialiser that can fail; its error discards the settings gathered so
  // far.
  TRY(AddFSDataSources(c, enabled, settings));
  AddPanels(enabled, settings);
  return settings;
}

}  // namespace lumeris::api
