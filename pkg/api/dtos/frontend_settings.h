#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "pkg/plugins/frontend.h"
#include "pkg/services/thumbs/setup.h"
#include "pkg/setting/frontend.h"

namespace lumeris::dtos {

struct FrontendAuthSettings {
  bool OAuthSkipOrgRoleUpdateSync = false;
  bool SAMLSkipOrgRoleSync = false;
  bool LDAPSkipOrgRoleSync = false;
  bool DisableSyncLock = false;
};
RECORD(FrontendAuthSettings);

struct FrontendBuildInfo {
  bool HideVersion = false;  ///< Then the next three are empty.
  std::string Version;
  std::string Commit;
  int64_t Buildstamp = 0;  ///< Unix seconds.
  std::string LatestVersion;
  bool HasUpdate = false;
  std::string Env;
};
RECORD(FrontendBuildInfo);

struct FrontendAzureSettings {
  std::string Cloud;
  bool ManagedIdentityEnabled = false;
};
RECORD(FrontendAzureSettings);

struct FrontendAlertingSettings {
  std::string MinInterval;
};
RECORD(FrontendAlertingSettings);

/// A feature of which the front end only learns whether it is there.
struct FrontendSwitch {
  bool Enabled = false;
};
RECORD(FrontendSwitch);

/// All that the front end learns about the server when it starts: its settings, and what is installed and may be used.
struct FrontendSettings {
  std::string DefaultDatasource;
  std::map<std::string, plugins::DataSourceDTO> Datasources;  ///< By name.
  std::string MinRefreshInterval;
  bool EnableAutoRefresh = false;
  std::map<std::string, plugins::PanelDTO> Panels;  ///< By id.
  std::string AppUrl;
  std::string AppSubUrl;
  bool AllowOrgCreate = false;
  bool AuthProxyEnabled = false;
  bool LdapEnabled = false;
  std::string JwtHeaderName;
  bool JwtUrlLogin = false;
  std::optional<bool> AlertingEnabled;
  std::string AlertingErrorOrTimeout;
  std::string AlertingNoDataOrNullValues;
  int64_t AlertingMinInterval = 0;
  bool LiveEnabled = false;
  bool AutoAssignOrg = false;
  bool VerifyEmailEnabled = false;
  bool SigV4AuthEnabled = false;
  bool AzureAuthEnabled = false;
  bool RbacEnabled = false;
  bool ExploreEnabled = false;
  bool HelpEnabled = false;
  bool ProfileEnabled = false;
  bool QueryHistoryEnabled = false;
  std::string GoogleAnalyticsId;
  std::string GoogleAnalytics4Id;
  std::string RudderstackWriteKey;
  std::string RudderstackDataPlaneUrl;
  std::string RudderstackSdkUrl;
  std::string RudderstackConfigUrl;
  bool FeedbackLinksEnabled = false;
  std::string ApplicationInsightsConnectionString;
  std::string ApplicationInsightsEndpointUrl;
  bool DisableLoginForm = false;
  bool DisableUserSignUp = false;
  std::string LoginHint;
  std::string PasswordHint;
  std::string ExternalUserMngInfo;
  std::string ExternalUserMngLinkUrl;
  std::string ExternalUserMngLinkName;
  bool ViewersCanEdit = false;
  bool AngularSupportEnabled = false;
  bool EditorsCanAdmin = false;
  bool DisableSanitizeHtml = false;
  std::vector<plugins::PreloadPlugin> PluginsToPreload;
  FrontendAuthSettings Auth;
  FrontendBuildInfo BuildInfo;
  std::map<std::string, bool, std::less<>> FeatureToggles;  ///< Those that are on.
  bool RendererAvailable = false;
  std::string RendererVersion;
  thumbs::DashboardPreviewsSetupConfig DashboardPreviews;
  bool SecretsManagerPluginEnabled = false;
  bool Http2Enabled = false;
  setting::Sentry Sentry;
  setting::ZephrinJavascriptAgent ZephrinJavascriptAgent;
  std::string PluginCatalogURL;
  bool PluginAdminEnabled = false;
  bool PluginAdminExternalManageEnabled = false;
  std::vector<std::string> PluginCatalogHiddenPlugins;
  bool ExpressionsEnabled = false;
  std::vector<std::string> AwsAllowedAuthProviders;
  bool AwsAssumeRoleEnabled = false;
  FrontendAzureSettings Azure;
  FrontendSwitch Caching;
  FrontendSwitch RecordedQueries;
  FrontendSwitch Reporting;
  std::optional<bool> UnifiedAlertingEnabled;
  FrontendAlertingSettings UnifiedAlerting;
  json::Value GeomapDefaultBaseLayerConfig;
  bool GeomapDisableCustomBaseLayer = false;

  // Only in the boot data of pages.
  std::optional<setting::DateFormats> DateFormats;
  bool IsPublicDashboardView = false;

  // Only in the boot data of the login page.
  json::Value OAuth;  ///< The providers that one may sign in with: {"okta": {"name": ..., "icon": ...}}.
  std::optional<bool> SamlEnabled;
  std::string SamlName;
  std::string LoginError;
};
RECORD(FrontendSettings);

}  // namespace lumeris::dtos
