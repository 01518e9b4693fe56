#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/http/same_site.h"
#include "base/ini/ini.h"
#include "base/json/value.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/alerting.h"
#include "pkg/setting/frontend.h"
#include "pkg/setting/notification_services.h"
#include "pkg/setting/process.h"
#include "pkg/setting/quota.h"
#include "pkg/setting/services.h"
#include "plugin-sdk/azure/azsettings/settings.h"

namespace lumeris::setting {

/// How the server listens.
enum class Scheme { HTTP, HTTPS, HTTP2, Socket };

/// "http", "https", "h2" or "socket".
std::string_view String(Scheme scheme);

/// Where the values of a `Cfg` came from. Overrides are texts name=value, with secrets hidden.
struct ConfigSources {
  std::vector<std::string> Files;
  std::vector<std::string> CommandLineOverrides;
  std::vector<std::string> EnvironmentOverrides;
  /// Keys of the configuration file and arguments that have no effect, such as "[databse] type" and "cfg:databse.type".
  std::vector<std::string> Unknown;
};

/// A section whose keys take the value of their environment variable when they are looked up, also keys that no file
/// holds.
class DynamicSection {
 public:
  DynamicSection(ini::Section section, log::Logger logger) : section(section), logger(std::move(logger)) {}

  /// Logs each time that a variable applies.
  ini::Key Key(std::string_view name) const;

 private:
  ini::Section section;
  log::Logger logger;
};

/// Every setting that the server reads at start-up; conf/defaults.ini explains them. Made by `NewCfgFromArgs` (load.h),
/// and from then on only read, by all services through a `const Cfg&`. Headers declare it as `struct Cfg;`.
struct Cfg {
  /// All layers merged and expanded. Services read sections of their own from it.
  ini::Document Raw;
  log::Logger Logger = log::New("settings");
  ConfigSources Sources;

  std::string InstanceName;
  bool ForceMigration = false;
  std::string ErrTemplateName;

  // The build.
  std::string BuildVersion;
  std::string BuildCommit;
  std::string BuildBranch;
  int64_t BuildStamp = 0;
  std::string Packaging;

  // [paths]. Absolute if the home path is.
  std::string HomePath;
  std::string ProvisioningPath;
  std::string DataPath;
  std::string LogsPath;
  std::string PluginsPath;
  std::string BundledPluginsPath;
  Duration TempDataLifetime{};

  // [server]
  std::string CertFile;
  std::string KeyFile;
  std::string HTTPAddr;
  std::string HTTPPort;
  std::string AppURL;     ///< Ends with "/".
  std::string AppSubURL;  ///< The path of `AppURL` without the last "/".
  bool ServeFromSubPath = false;
  std::string StaticRootPath;
  Scheme Protocol = Scheme::HTTP;
  std::string SocketPath;
  bool RouterLogging = false;
  std::string Domain;
  std::optional<url::URL> CDNRootURL;
  Duration ReadTimeout{};
  bool EnableGzip = false;
  bool EnforceDomain = false;

  // [dataproxy]. Times are in seconds.
  bool SendUserHeader = false;
  bool DataProxyLogging = false;
  int64_t DataProxyTimeout = 0;
  int64_t DataProxyDialTimeout = 0;
  int64_t DataProxyTLSHandshakeTimeout = 0;
  int64_t DataProxyExpectContinueTimeout = 0;
  int64_t DataProxyMaxConnsPerHost = 0;
  int64_t DataProxyMaxIdleConns = 0;
  int64_t DataProxyKeepAlive = 0;
  int64_t DataProxyIdleConnTimeout = 0;
  int64_t ResponseLimit = 0;
  int64_t DataProxyRowLimit = 0;

  // [security]
  std::string SecretKey;
  bool DisableGravatar = false;
  bool DisableInitAdminCreation = false;
  bool DisableBruteForceLoginProtection = false;
  bool CookieSecure = false;
  bool CookieSameSiteDisabled = false;
  http::SameSite CookieSameSiteMode = http::SameSite::Unset;
  bool AllowEmbedding = false;
  bool XSSProtectionHeader = false;
  bool ContentTypeProtectionHeader = false;
  bool StrictTransportSecurity = false;
  int64_t StrictTransportSecurityMaxAge = 0;
  bool StrictTransportSecurityPreload = false;
  bool StrictTransportSecuritySubDomains = false;
  bool CSPEnabled = false;
  std::string CSPTemplate;
  bool AngularSupportEnabled = false;
  std::set<std::string, std::less<>> DataProxyWhiteList;
  std::string AdminUser;
  std::string AdminPassword;
  std::string AdminEmail;

  // [rbac]
  bool RBACEnabled = true;
  bool RBACPermissionCache = false;
  bool RBACPermissionValidationEnabled = false;

  // [users]
  bool AllowUserSignUp = false;
  bool AllowUserOrgCreate = false;
  bool AutoAssignOrg = false;
  int64_t AutoAssignOrgId = 0;
  std::string AutoAssignOrgRole;
  bool VerifyEmailEnabled = false;
  bool CaseInsensitiveLogin = false;
  std::string LoginHint;
  std::string PasswordHint;
  std::string DefaultTheme;
  std::string DefaultLocale;
  std::string HomePage;
  std::string ExternalUserManageLinkUrl;
  std::string ExternalUserManageLinkName;
  std::string ExternalUserManageInfo;
  bool ViewersCanEdit = false;
  bool EditorsCanAdmin = false;
  Duration UserInviteMaxLifetime{};
  std::set<std::string, std::less<>> HiddenUsers;

  // [auth] and [auth.basic]
  std::string LoginCookieName;
  Duration LoginMaxInactiveLifetime{};
  Duration LoginMaxLifetime{};
  int64_t TokenRotationIntervalMinutes = 0;
  int64_t ApiKeyMaxSecondsToLive = 0;
  bool DisableSyncLock = false;
  bool DisableLoginForm = false;
  bool DisableSignoutMenu = false;
  std::string SignoutRedirectUrl;
  bool OAuthAutoLogin = false;
  int64_t OAuthCookieMaxAge = 0;
  bool OAuthAllowInsecureEmailLookup = false;
  bool OAuthSkipOrgRoleUpdateSync = false;
  bool SigV4AuthEnabled = false;
  bool SigV4VerboseLogging = false;
  bool AzureAuthEnabled = false;
  bool BasicAuthEnabled = false;

  // [auth.anonymous]
  bool AnonymousEnabled = false;
  std::string AnonymousOrgName;
  std::string AnonymousOrgRole;
  bool AnonymousHideVersion = false;

  // [auth.proxy]
  bool AuthProxyEnabled = false;
  std::string AuthProxyHeaderName;
  std::string AuthProxyHeaderProperty;
  bool AuthProxyAutoSignUp = false;
  bool AuthProxyEnableLoginToken = false;
  std::string AuthProxyWhitelist;
  std::map<std::string, std::string> AuthProxyHeaders;
  bool AuthProxyHeadersEncoded = false;
  int64_t AuthProxySyncTTL = 0;  ///< Minutes.

  // [auth.jwt]
  bool JWTAuthEnabled = false;
  std::string JWTAuthHeaderName;
  bool JWTAuthURLLogin = false;
  std::string JWTAuthEmailClaim;
  std::string JWTAuthUsernameClaim;
  std::string JWTAuthExpectClaims;
  std::string JWTAuthJWKSetURL;
  Duration JWTAuthCacheTTL{};
  std::string JWTAuthKeyFile;
  std::string JWTAuthJWKSetFile;
  bool JWTAuthAutoSignUp = false;
  std::string JWTAuthRoleAttributePath;
  bool JWTAuthRoleAttributeStrict = false;
  bool JWTAuthAllowAssignZephrinAdmin = false;

  // [auth.ldap]
  bool LDAPEnabled = false;
  std::string LDAPConfigFile;
  bool LDAPSkipOrgRoleSync = false;
  bool LDAPAllowSignup = false;
  bool LDAPActiveSyncEnabled = false;
  std::string LDAPSyncCron;

  // [aws] and [azure]
  std::vector<std::string> AWSAllowedAuthProviders;
  bool AWSAssumeRoleEnabled = false;
  int64_t AWSListMetricsPageLimit = 0;
  azsettings::AzureSettings Azure;
  /// What to ask a token for, by the name of the cloud whose managed Prometheus service it is for.
  std::map<std::string, std::string, std::less<>> AzurePrometheusScopes;

  // [plugins] and [panels]
  bool PluginsEnableAlpha = false;
  bool PluginsAppsSkipVerifyTLS = false;
  setting::PluginSettings PluginSettings;
  std::vector<std::string> PluginsAllowUnsigned;
  std::string PluginSigningKeyFile;  ///< Empty: nobody's signature is accepted.
  std::string PluginRepositoryURL;
  std::string PluginCatalogURL;
  std::vector<std::string> PluginCatalogHiddenPlugins;
  bool PluginAdminEnabled = false;
  bool PluginAdminExternalManageEnabled = false;
  std::string CatalogPortalURL;  ///< No key sets it.
  bool DisableSanitizeHtml = false;

  // [rendering]
  std::string ImagesDir;
  std::string CSVsDir;
  std::string RendererUrl;
  std::string RendererCallbackUrl;
  std::string RendererAuthToken;
  int64_t RendererConcurrentRequestLimit = 0;

  // [metrics]
  bool MetricsEndpointEnabled = false;
  std::string MetricsEndpointBasicAuthUsername;
  std::string MetricsEndpointBasicAuthPassword;
  bool MetricsEndpointDisableTotalStats = false;
  std::map<std::string, std::string> MetricsZephrinEnvironmentInfo;

  // [analytics]
  bool CheckForZephrinUpdates = false;
  bool CheckForPluginUpdates = false;
  bool ReportingEnabled = false;
  std::string ReportingDistributor;
  bool FeedbackLinksEnabled = false;
  std::string GoogleAnalyticsId;
  std::string GoogleAnalytics4Id;
  std::string GoogleTagManagerId;
  std::string RudderstackWriteKey;
  std::string RudderstackDataPlaneUrl;
  std::string RudderstackSdkUrl;
  std::string RudderstackConfigUrl;
  std::string ApplicationInsightsConnectionString;
  std::string ApplicationInsightsEndpointUrl;

  // [dashboards]
  int64_t DashboardVersionsToKeep = 0;
  std::string MinRefreshInterval;
  bool AutoRefreshEnabled = false;
  std::string DefaultHomeDashboardPath;

  // [snapshots]
  std::string ExternalSnapshotUrl;
  std::string ExternalSnapshotName;
  bool ExternalSnapshotsEnabled = false;
  bool SnapshotRemoveExpired = false;
  bool SnapshotPublicMode = false;

  // [annotations]
  int64_t AnnotationCleanupJobBatchSize = 0;
  int64_t AnnotationMaximumTagsLength = 0;
  AnnotationCleanupSettings AlertingAnnotationCleanupSetting;
  AnnotationCleanupSettings DashboardAnnotationCleanupSettings;
  AnnotationCleanupSettings APIAnnotationCleanupSettings;

  // [live]
  int64_t LiveMaxConnections = 0;
  std::string LiveHAEngine;
  std::string LiveHAEngineAddress;
  std::vector<std::string> LiveAllowedOrigins;

  // [geomap]
  json::Value GeomapDefaultBaseLayerConfig;  ///< An object, or null.
  bool GeomapEnableCustomBaseLayers = false;

  // Sections with one key.
  bool ExploreEnabled = false;
  bool HelpEnabled = false;
  bool ProfileEnabled = false;
  bool QueryHistoryEnabled = false;
  bool ExpressionsEnabled = false;
  int64_t DataSourceLimit = 0;
  std::string ImageUploadProvider;

  // Sections with a record of their own.
  SmtpSettings Smtp;
  setting::RemoteCacheOptions RemoteCacheOptions;
  setting::DateFormats DateFormats;
  setting::Sentry Sentry;
  setting::ZephrinJavascriptAgent ZephrinJavascriptAgent;
  QuotaSettings Quota;
  LegacyAlertingSettings LegacyAlerting;
  UnifiedAlertingSettings UnifiedAlerting;
  NotificationServicesSettings NotificationServices;
  DashboardPreviewsSettings DashboardPreviews;
  StorageSettings Storage;
  SearchSettings Search;

  // Set by services while the server is wired.
  int64_t EmailCodeValidMinutes = 0;
  /// Goes by [feature_toggles] until the feature manager takes over.
  std::function<bool(std::string_view)> IsFeatureToggleEnabled = [](std::string_view) { return false; };

  DynamicSection SectionWithEnvOverrides(std::string_view name) const;

  /// Where the content delivery network has this build's front-end files, ending with "/"; empty without one.
  std::string GetContentDeliveryURL(std::string_view prefix) const;

  /// Logs the sources, the main paths and the application mode.
  void LogConfigSources() const;
};

}  // namespace lumeris::setting
