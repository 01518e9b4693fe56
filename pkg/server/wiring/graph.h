#pragma once

#include <memory>
#include <vector>

// Only names: a block of the wiring includes the headers of the few services that it builds.
// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class PermissionsService; class RoleRegistry; class Service; }
namespace api { class HTTPServer; class IndexPage; class SignIn; }
namespace annotations { class Cleaner; class Repository; }
namespace api { class HTTPServer; class SignIn; }
namespace apikey { class Service; }
namespace bus { class Bus; }
namespace cleanup { class CleanUpService; }
namespace comments { class Service; }
namespace contexthandler { class ContextHandler; }
namespace coreplugin { class Registry; }
namespace correlations { class Service; }
namespace csrf { class Service; }
namespace dashboardimport { class Service; }
namespace dashboards { class DashboardProvisioningService; class DashboardService; class FolderService; class PluginService; class Store; }
namespace dashboards { class Store; }
namespace dashboardsnapshots { class Service; }
namespace dashver { class Service; }
namespace datasourceproxy { class DataSourceProxyService; }
namespace datasources { class CacheService; class DataSourceService; }
namespace datasources::permissions { class DatasourcePermissionsService; }
namespace encryption { class Internal; }
namespace expr { class Service; }
namespace featuremgmt { class FeatureManager; class FeatureToggles; }
namespace guardian { class Guardians; }
namespace hooks { class HooksService; }
namespace httpclient { class Provider; }
namespace kvstore { class KVStore; }
namespace ldap { class ConfigFile; class Groups; }
namespace libraryelements { class Service; }
namespace librarypanels { class Service; }
namespace localcache { class CacheService; }
namespace login { class Authenticator; }
namespace loginattempt { class Service; }
namespace loginservice { class AuthInfoService; class Service; }
namespace metrics { class Catalogue; class InternalMetricsService; }
namespace models { class ActiveTokenService; class JWTService; class PluginRequestValidator; class UserTokenService; }
namespace navtree { class Service; }
namespace notifications { class PasswordResets; class Service; }
namespace oauthtoken { class OAuthTokenService; }
namespace org { class Service; }
namespace plugindashboards { class Service; }
namespace plugindashboards::service { class DashboardUpdater; }
namespace plugins { class Client; class ErrorResolver; class Installer; class SecretsPluginManager; class StaticRouteResolver; class Store; }
namespace plugins::config { struct Cfg; }
namespace plugins::loader { class Loader; }
namespace plugins::process { class Manager; }
namespace plugins::registry { class InMemory; }
namespace plugins::storage { class FS; }
namespace playlist { class Service; }
namespace plugincontext { class Provider; }
namespace pluginsettings { class Service; }
namespace preference { class Service; }
namespace queryhistory { class Service; }
namespace publicdashboards { class PublicDashboardServiceImpl; }
namespace query { class Service; }
namespace quota { class Service; }
namespace registry { class BackgroundService; }
namespace remotecache { class RemoteCache; }
namespace routing { class RouteRegister; }
namespace search { class Service; }
namespace searchusers { class OSSService; }
namespace secrets { class Migrator; class Service; }
namespace secrets::kvstore { class RemotePlugin; class SecretsKVStore; }
namespace secrets::kvstore::migrations { class SecretMigrationProvider; }
namespace secrets::manager { class SecretsService; }
namespace server { class Server; }
namespace serverlock { class ServerLockService; }
namespace serviceaccounts { class Service; class Store; }
namespace setting { struct Cfg; class Provider; }
namespace social { class Service; }
namespace shorturls { class Service; }
namespace sqlstore { class Store; }
namespace star { class Service; }
namespace store { class EntityEventsService; }
namespace tag { class Service; }
namespace tasks { class Clock; }
namespace team { class Service; }
namespace teamguardian { class TeamGuardian; }
namespace tempuser { class Service; }
namespace tracing { class Tracer; }
namespace updatechecker { class PluginsService; class ZephrinService; }
namespace usagestats { class Service; }
namespace user { class Service; }
namespace userauth { class Service; }
namespace zephrinds { struct Sources; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

/// Owns the services and destroys them in the reverse of the order in which they were built, so each may hold
/// references to all before it. Services never see this class.
class Graph {
 public:
  Graph() = default;
  Graph(const Graph&) = delete;
  Graph& operator=(const Graph&) = delete;

  ~Graph() {
    while (!owned.empty()) {
      owned.pop_back();
    }
  }

  template <class Service>
  Service* Keep(std::unique_ptr<Service> service) {
    Service* kept = service.get();
    owned.emplace_back(std::move(service));
    return kept;
  }

  template <class Service>
  Service* Keep(Service service) {
    return Keep(std::make_unique<Service>(std::move(service)));
  }

  // What later steps take from earlier ones, by block and in order. Each is null until its step has run.

  tasks::Clock* Clock = nullptr;
  metrics::Catalogue* Metrics = nullptr;
  setting::Cfg* Cfg = nullptr;
  routing::RouteRegister* RouteRegister = nullptr;
  tracing::Tracer* Tracer = nullptr;
  bus::Bus* Bus = nullptr;
  localcache::CacheService* LocalCache = nullptr;
  sqlstore::Store* SQLStore = nullptr;
  setting::Provider* SettingsProvider = nullptr;

  hooks::HooksService* Hooks = nullptr;
  const models::PluginRequestValidator* RequestValidator = nullptr;
  httpclient::Provider* HTTPClientProvider = nullptr;
  featuremgmt::FeatureManager* FeatureManager = nullptr;
  const featuremgmt::FeatureToggles* Toggles = nullptr;

  coreplugin::Registry* CoreBackEnds = nullptr;
  zephrinds::Sources* ConsoleSources = nullptr;
  const plugins::config::Cfg* PluginCfg = nullptr;
  plugins::registry::InMemory* PluginRegistry = nullptr;
  plugins::process::Manager* PluginProcesses = nullptr;
  plugins::storage::FS* PluginStorage = nullptr;
  plugins::loader::Loader* PluginLoader = nullptr;
  const plugins::ErrorResolver* PluginErrors = nullptr;
  const plugins::Store* PluginStore = nullptr;
  const plugins::StaticRouteResolver* PluginRoutes = nullptr;
  const plugins::SecretsPluginManager* SecretsPlugins = nullptr;
  plugins::Client* PluginClient = nullptr;
  plugins::Installer* PluginInstaller = nullptr;

  kvstore::KVStore* KVStore = nullptr;
  serverlock::ServerLockService* ServerLock = nullptr;

  usagestats::Service* UsageStats = nullptr;
  registry::BackgroundService* UsageReports = nullptr;
  encryption::Internal* Encryption = nullptr;
  secrets::manager::SecretsService* SecretsService = nullptr;
  secrets::Service* Secrets = nullptr;
  remotecache::RemoteCache* RemoteCache = nullptr;
  secrets::kvstore::RemotePlugin* SecretsPlugin = nullptr;
  secrets::kvstore::SecretsKVStore* SecretsStore = nullptr;
  secrets::Migrator* SecretsMigrator = nullptr;

  accesscontrol::Service* AccessService = nullptr;
  accesscontrol::RoleRegistry* RoleRegistry = nullptr;
  accesscontrol::AccessControl* AccessControl = nullptr;

  accesscontrol::PermissionsService* DataSourcePermissions = nullptr;
  datasources::DataSourceService* DataSources = nullptr;
  datasources::CacheService* DataSourceCache = nullptr;
  datasources::permissions::DatasourcePermissionsService* DataSourceFilter = nullptr;
  correlations::Service* Correlations = nullptr;
  pluginsettings::Service* PluginSettings = nullptr;
  plugincontext::Provider* PluginContexts = nullptr;
  secrets::kvstore::migrations::SecretMigrationProvider* SecretMigrations = nullptr;

  models::ActiveTokenService* ActiveTokens = nullptr;
  userauth::Service* UserAuth = nullptr;

  org::Service* Orgs = nullptr;
  quota::Service* Quotas = nullptr;
  star::Service* Stars = nullptr;
  tag::Service* Tags = nullptr;
  team::Service* Teams = nullptr;
  preference::Service* Preferences = nullptr;
  teamguardian::TeamGuardian* TeamGuardian = nullptr;
  tempuser::Service* TempUsers = nullptr;
  playlist::Service* Playlists = nullptr;
  queryhistory::Service* QueryHistory = nullptr;
  shorturls::Service* ShortURLs = nullptr;

  store::EntityEventsService* EntityEvents = nullptr;
  dashboards::Store* DashboardStore = nullptr;

  accesscontrol::PermissionsService* TeamPermissions = nullptr;
  accesscontrol::PermissionsService* FolderPermissions = nullptr;
  accesscontrol::PermissionsService* DashboardPermissions = nullptr;

  guardian::Guardians* Guardians = nullptr;
  dashboards::DashboardService* Dashboards = nullptr;
  dashboards::DashboardProvisioningService* DashboardProvisioning = nullptr;
  dashboards::PluginService* DashboardsOfPlugins = nullptr;
  search::Service* DashboardSearch = nullptr;
  dashboards::FolderService* Folders = nullptr;
  libraryelements::Service* LibraryElements = nullptr;
  librarypanels::Service* LibraryPanels = nullptr;
  plugindashboards::Service* PluginDashboards = nullptr;
  dashboardimport::Service* DashboardImport = nullptr;
  plugindashboards::service::DashboardUpdater* PluginDashboardUpdater = nullptr;
  dashboardsnapshots::Service* DashboardSnapshots = nullptr;
  dashver::Service* DashboardVersions = nullptr;

  user::Service* Users = nullptr;
  searchusers::OSSService* UserSearch = nullptr;

  annotations::Repository* Annotations = nullptr;
  annotations::Cleaner* AnnotationCleaner = nullptr;
  comments::Service* Comments = nullptr;

  apikey::Service* APIKeys = nullptr;
  serviceaccounts::Store* ServiceAccountStore = nullptr;
  accesscontrol::PermissionsService* ServiceAccountPermissions = nullptr;
  serviceaccounts::Service* ServiceAccounts = nullptr;
  registry::BackgroundService* ServiceAccountMetrics = nullptr;

  loginservice::AuthInfoService* AuthInfo = nullptr;
  registry::BackgroundService* AuthInfoMetrics = nullptr;
  models::UserTokenService* AuthTokens = nullptr;
  registry::BackgroundService* AuthTokenCleanup = nullptr;
  loginattempt::Service* LoginAttempts = nullptr;
  loginservice::Service* LoginService = nullptr;
  ldap::ConfigFile* LDAPConfig = nullptr;
  const ldap::Groups* LDAPGroups = nullptr;
  login::Authenticator* Authenticator = nullptr;
  api::SignIn* SignIn = nullptr;
  social::Service* Social = nullptr;
  oauthtoken::OAuthTokenService* OAuthTokens = nullptr;
  models::JWTService* JWT = nullptr;
  contexthandler::ContextHandler* ContextHandler = nullptr;

  const expr::Service* Expressions = nullptr;
  query::Service* Queries = nullptr;
  publicdashboards::PublicDashboardServiceImpl* PublicDashboards = nullptr;
  datasourceproxy::DataSourceProxyService* DataProxy = nullptr;

  notifications::Service* Notifications = nullptr;
  notifications::PasswordResets* PasswordResets = nullptr;
  registry::BackgroundService* MailQueue = nullptr;

  cleanup::CleanUpService* CleanUp = nullptr;
  updatechecker::ZephrinService* UpdateChecker = nullptr;
  updatechecker::PluginsService* PluginUpdateChecker = nullptr;

  const api::IndexPage* IndexPage = nullptr;
  navtree::Service* NavTree = nullptr;

  csrf::Service* Csrf = nullptr;
  api::HTTPServer* HTTPServer = nullptr;

  metrics::InternalMetricsService* InternalMetrics = nullptr;
  server::Server* Server = nullptr;

 private:
  std::vector<std::shared_ptr<const void>> owned;
};

}  // namespace lumeris::wiring
