/*
 * Fixes the JSON keys under which the front end receives the server's settings. The small tables
 * come first and describe the groups that the large one nests, such as auth, buildInfo and azure.
 * Each key is spelled out by hand and not derived from its member, so the script that reads the
 * settings depends on these strings exactly. A setting added to the struct needs a FIELD here to
 * get its key.
 */
#include "pkg/api/dtos/frontend_settings.h"

namespace lumeris::dtos {

// These keys keep their leading capitals, unlike those of the other tables, so bringing them into
// line would break their readers.
DESCRIBE(FrontendAuthSettings, FIELD(OAuthSkipOrgRoleUpdateSync, .json = "OAuthSkipOrgRoleUpdateSync"),
         FIELD(SAMLSkipOrgRoleSync, .json = "SAMLSkipOrgRoleSync"),
         FIELD(LDAPSkipOrgRoleSync, .json = "LDAPSkipOrgRoleSync"), FIELD(DisableSyncLock, .json = "DisableSyncLock"));

// No key is left out here. When the version is hidden, the answer still holds "version":"",
// "commit":"" and "buildstamp":0, so a reader has to look at hideVersion to tell hidden from
// unknown.
DESCRIBE(FrontendBuildInfo, FIELD(HideVersion, .json = "hideVersion"), FIELD(Version, .json = "version"),
         FIELD(Commit, .json = "commit"), FIELD(Buildstamp, .json = "buildstamp"),
         FIELD(LatestVersion, .json = "latestVersion"), FIELD(HasUpdate, .json = "hasUpdate"),
         FIELD(Env, .json = "env"));

DESCRIBE(FrontendAzureSettings, FIELD(Cloud, .json = "cloud"),
         FIELD(ManagedIdentityEnabled, .json = "managedIdentityEnabled"));

// This interval is text, whereas alertingMinInterval in the large table is a whole number.
DESCRIBE(FrontendAlertingSettings, FIELD(MinInterval, .json = "minInterval"));

// Caching, recordedQueries and reporting all use this shape, so each arrives as an object such as
// {"enabled":true} and not as a bare boolean.
DESCRIBE(FrontendSwitch, FIELD(Enabled, .json = "enabled"));

// Most keys are written even when empty, so the front end finds false or "" in place of a gap. The
// omitempty keys stand together at the end, from geomapDefaultBaseLayerConfig to loginError; they
// include those that only pages or the login page receive, and are missing elsewhere.
// AlertingEnabled and UnifiedAlertingEnabled are optional yet lack omitempty, so being unset does
// not remove their keys. Spelling varies and has to stay: appUrl but pluginCatalogURL, and oauth
// for OAuth.
DESCRIBE(
    FrontendSettings, FIELD(DefaultDatasource, .json = "defaultDatasource"), FIELD(Datasources, .json = "datasources"),
    FIELD(MinRefreshInterval, .json = "minRefreshInterval"), FIELD(EnableAutoRefresh, .json = "enableAutoRefresh"),
    FIELD(Panels, .json = "panels"), FIELD(AppUrl, .json = "appUrl"), FIELD(AppSubUrl, .json = "appSubUrl"),
    FIELD(AllowOrgCreate, .json = "allowOrgCreate"), FIELD(AuthProxyEnabled, .json = "authProxyEnabled"),
    FIELD(LdapEnabled, .json = "ldapEnabled"), FIELD(JwtHeaderName, .json = "jwtHeaderName"),
    FIELD(JwtUrlLogin, .json = "jwtUrlLogin"), FIELD(AlertingEnabled, .json = "alertingEnabled"),
    FIELD(AlertingErrorOrTimeout, .json = "alertingErrorOrTimeout"),
    FIELD(AlertingNoDataOrNullValues, .json = "alertingNoDataOrNullValues"),
    FIELD(AlertingMinInterval, .json = "alertingMinInterval"), FIELD(LiveEnabled, .json = "liveEnabled"),
    FIELD(AutoAssignOrg, .json = "autoAssignOrg"), FIELD(VerifyEmailEnabled, .json = "verifyEmailEnabled"),
    FIELD(SigV4AuthEnabled, .json = "sigV4AuthEnabled"), FIELD(AzureAuthEnabled, .json = "azureAuthEnabled"),
    FIELD(RbacEnabled, .json = "rbacEnabled"), FIELD(ExploreEnabled, .json = "exploreEnabled"),
    FIELD(HelpEnabled, .json = "helpEnabled"), FIELD(ProfileEnabled, .json = "profileEnabled"),
    FIELD(QueryHistoryEnabled, .json = "queryHistoryEnabled"), FIELD(GoogleAnalyticsId, .json = "googleAnalyticsId"),
    FIELD(GoogleAnalytics4Id, .json = "googleAnalytics4Id"), FIELD(RudderstackWriteKey, .json = "rudderstackWriteKey"),
    FIELD(RudderstackDataPlaneUrl, .json = "rudderstackDataPlaneUrl"),
    FIELD(RudderstackSdkUrl, .json = "rudderstackSdkUrl"), FIELD(RudderstackConfigUrl, .json = "rudderstackConfigUrl"),
    FIELD(FeedbackLinksEnabled, .json = "feedbackLinksEnabled"),
    FIELD(ApplicationInsightsConnectionString, .json = "applicationInsightsConnectionString"),
    FIELD(ApplicationInsightsEndpointUrl, .json = "applicationInsightsEndpointUrl"),
    FIELD(DisableLoginForm, .json = "disableLoginForm"), FIELD(DisableUserSignUp, .json = "disableUserSignUp"),
    FIELD(LoginHint, .json = "loginHint"), FIELD(PasswordHint, .json = "passwordHint"),
    FIELD(ExternalUserMngInfo, .json = "externalUserMngInfo"),
    FIELD(ExternalUserMngLinkUrl, .json = "externalUserMngLinkUrl"),
    FIELD(ExternalUserMngLinkName, .json = "externalUserMngLinkName"), FIELD(ViewersCanEdit, .json = "viewersCanEdit"),
    FIELD(AngularSupportEnabled, .json = "angularSupportEnabled"), FIELD(EditorsCanAdmin, .json = "editorsCanAdmin"),
    FIELD(DisableSanitizeHtml, .json = "disableSanitizeHtml"), FIELD(PluginsToPreload, .json = "pluginsToPreload"),
    FIELD(Auth, .json = "auth"), FIELD(BuildInfo, .json = "buildInfo"), FIELD(FeatureToggles, .json = "featureToggles"),
    FIELD(RendererAvailable, .json = "rendererAvailable"), FIELD(RendererVersion, .json = "rendererVersion"),
    FIELD(DashboardPreviews, .json = "dashboardPreviews"),
    FIELD(SecretsManagerPluginEnabled, .json = "secretsManagerPluginEnabled"),
    FIELD(Http2Enabled, .json = "http2Enabled"), FIELD(Sentry, .json = "sentry"),
    FIELD(ZephrinJavascriptAgent, .json = "zephrinJavascriptAgent"),
    FIELD(PluginCatalogURL, .json = "pluginCatalogURL"), FIELD(PluginAdminEnabled, .json = "pluginAdminEnabled"),
    FIELD(PluginAdminExternalManageEnabled, .json = "pluginAdminExternalManageEnabled"),
    FIELD(PluginCatalogHiddenPlugins, .json = "pluginCatalogHiddenPlugins"),
    FIELD(ExpressionsEnabled, .json = "expressionsEnabled"),
    FIELD(AwsAllowedAuthProviders, .json = "awsAllowedAuthProviders"),
    FIELD(AwsAssumeRoleEnabled, .json = "awsAssumeRoleEnabled"), FIELD(Azure, .json = "azure"),
    FIELD(Caching, .json = "caching"), FIELD(RecordedQueries, .json = "recordedQueries"),
    FIELD(Reporting, .json = "reporting"), FIELD(UnifiedAlertingEnabled, .json = "unifiedAlertingEnabled"),
    FIELD(UnifiedAlerting, .json = "unifiedAlerting"),
    FIELD(GeomapDefaultBaseLayerConfig, .json = "geomapDefaultBaseLayerConfig,omitempty"),
    FIELD(GeomapDisableCustomBaseLayer, .json = "geomapDisableCustomBaseLayer,omitempty"),
    FIELD(DateFormats, .json = "dateFormats,omitempty"),
    FIELD(IsPublicDashboardView, .json = "isPublicDashboardView,omitempty"), FIELD(OAuth, .json = "oauth,omitempty"),
    FIELD(SamlEnabled, .json = "samlEnabled,omitempty"), FIELD(SamlName, .json = "samlName,omitempty"),
    FIELD(LoginError, .json = "loginError,omitempty"));

}  // namespace lumeris::dtos
