/*
 * Collects the services of the console in one object while functions such as WireFoundation and
 * WireDataSources build them. A step hands a new service to Keep, which returns a plain pointer;
 * the step stores it in a slot, and later steps dereference the slot to pass the service on. The
 * order of the steps therefore matters twice: a slot must be filled before it is read, and the
 * order of the Keep calls decides which service is destroyed first. Types are declared here
 * without their headers, so a file that builds or calls a service includes the header itself.
 */
#pragma once

#include <memory>
#include <vector>

#include "pkg/server/wiring/slot.h"

// Only names: a block of the wiring includes the headers of the few services that it builds.
// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class PermissionsService; class RoleRegistry; class Service; }
namespace api { class HTTPServer; class IndexPage; class SignIn; }
namespace annotations { class Cleaner; class Repository; }
namespace apikey { class Service; }
namespace bus { class Bus; }
namespace cleanup { class CleanUpService; }
namespace comments { class PermissionChecker; class Service; }
namespace contexthandler { class ContextHandler; }
namespace coreplugin { class Registry; }
namespace correlations { class Service; }
namespace csrf { class Service; }
namespace dashboardimport { class Service; }
namespace dashboards { class DashboardProvisioningService; class DashboardService; class FolderService; class PluginService; class Store; }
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
namespace plugins { class Client; class ErrorResolver; class Installer; class RendererManager; class SecretsPluginManager; class StaticRouteResolver; class Store; }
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
namespace registry { class BackgroundService; class Lifetime; }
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
namespace wiring { struct Alerting; struct LegacyAlerting; struct Live; struct Rendering; struct Search; }
namespace wiring { struct Storage; }
namespace zephrinds { struct Sources; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

// Incomplete here: the slot further down needs just the name, and a file that looks into the block
// must include the header that defines it.
struct Provisioning;

/// Owns the services and destroys them in the reverse of the order in which they were built, so each may hold
/// references to all before it. Services never see this class.
class Graph {
 public:
  Graph() = default;
  // Not copyable, and with the copy operations declared there are no implicit moves either, so a
  // Graph stays where it was made and is passed by reference. A copy would share the entries of
  // owned, and popping them in one graph would then destroy nothing while the other still held
  // them.
  Graph(const Graph&) = delete;
  Graph& operator=(const Graph&) = delete;

  // Pops from the back, so the newest service goes first. The explicit loop is needed because the
  // standard does not say in which order a vector destroys its elements. After WireInfrastructure,
  // for example, ServerLock goes before KVStore, and both go before the SQLStore that they were
  // given.
  ~Graph() {
    while (!owned.empty()) {
      // The slots are not reset as their services go, so nothing may be reached through the graph
      // once this loop has begun.
      owned.pop_back();
    }
  }

  // Takes ownership and returns the plain pointer, which stays valid while owned grows, because
  // the vector moves its entries and not the services on the heap. The pointer has the concrete
  // type that was passed in, so a caller can assign it to a slot of a base class, as with
  // ProviderImpl and PluginContexts, or go on using the full type, as WireLegacyAlerting does with
  // its engine.
  template <class Service>
  Service* Keep(std::unique_ptr<Service> service) {
    // Must be read before the move below, which leaves the unique_ptr null.
    Service* kept = service.get();
    // The shared_ptr takes over the deleter of the unique_ptr, so the entry still destroys a
    // Service although its own type is void. A null pointer would become an empty entry and be
    // returned as null.
    owned.emplace_back(std::move(service));
    return kept;
  }

  // For factories that return by value: moves the service to the heap, where its address is fixed
  // from then on, and passes it to the overload above. An argument that is already a unique_ptr
  // goes straight to that overload, the more specialised template, and is not wrapped a second
  // time. Service must be movable.
  template <class Service>
  Service* Keep(Service service) {
    return Keep(std::make_unique<Service>(std::move(service)));
  }

  // What later steps take from earlier ones, by block and in order. A test fixture of half the console includes this
  // header, so the services of a new block stand in a header of its own, and here only the block.

  SERVICE(tasks::Clock, Clock);
  // Clock, Metrics and Cfg must be filled before WireFoundation, which reads all three and sets
  // none of them.
  SERVICE(metrics::Catalogue, Metrics);
  SERVICE(setting::Cfg, Cfg);
  // WireFoundation fills the slots from here to SettingsProvider. If one of its steps fails, the
  // slots after that step stay unset.
  SERVICE(registry::Lifetime, Lifetime);
  SERVICE(routing::RouteRegister, RouteRegister);
  SERVICE(tracing::Tracer, Tracer);
  SERVICE(bus::Bus, Bus);
  SERVICE(localcache::CacheService, LocalCache);
  SERVICE(sqlstore::Store, SQLStore);
  SERVICE(setting::Provider, SettingsProvider);

  SERVICE(hooks::HooksService, Hooks);
  SERVICE(const models::PluginRequestValidator, RequestValidator);
  SERVICE(httpclient::Provider, HTTPClientProvider);
  SERVICE(featuremgmt::FeatureManager, FeatureManager);
  // WireDataSources and WireHTTPServer pass on this const slot as Features, not FeatureManager.
  SERVICE(const featuremgmt::FeatureToggles, Toggles);

  SERVICE(coreplugin::Registry, CoreBackEnds);
  SERVICE(zephrinds::Sources, ConsoleSources);
  SERVICE(const plugins::config::Cfg, PluginCfg);
  SERVICE(plugins::registry::InMemory, PluginRegistry);
  SERVICE(plugins::process::Manager, PluginProcesses);
  SERVICE(plugins::storage::FS, PluginStorage);
  SERVICE(plugins::loader::Loader, PluginLoader);
  SERVICE(const plugins::ErrorResolver, PluginErrors);
  SERVICE(const plugins::Store, PluginStore);
  SERVICE(const plugins::StaticRouteResolver, PluginRoutes);
  SERVICE(const plugins::SecretsPluginManager, SecretsPlugins);
  SERVICE(const plugins::RendererManager, RendererPlugins);
  SERVICE(plugins::Client, PluginClient);
  SERVICE(plugins::Installer, PluginInstaller);

  // WireInfrastructure fills KVStore and ServerLock from SQLStore. WireDataSources needs both for
  // the migrations of secrets, so it has to run later.
  SERVICE(kvstore::KVStore, KVStore);
  SERVICE(serverlock::ServerLockService, ServerLock);

  SERVICE(usagestats::Service, UsageStats);
  SERVICE(registry::BackgroundService, UsageReports);
  SERVICE(encryption::Internal, Encryption);
  SERVICE(secrets::manager::SecretsService, SecretsService);
  SERVICE(secrets::Service, Secrets);
  SERVICE(remotecache::RemoteCache, RemoteCache);
  // Easily mixed up with SecretsPlugins above, which has another type. This is the one that
  // WireDataSources gives to the migrations to and from the plugin.
  SERVICE(secrets::kvstore::RemotePlugin, SecretsPlugin);
  SERVICE(secrets::kvstore::SecretsKVStore, SecretsStore);
  SERVICE(secrets::Migrator, SecretsMigrator);

  // A block with slots of its own: the legacy alert engine takes its renderer from
  // Rendering->Service, for which the header of the block has to be included.
  SERVICE(wiring::Rendering, Rendering);

  // The HTTP server's AccessControl member is filled from this slot, while the data sources fill a
  // member of the same name from the AccessControl slot below. Go by the type that a dependency
  // wants, not by its name.
  SERVICE(accesscontrol::Service, AccessService);
  SERVICE(accesscontrol::RoleRegistry, RoleRegistry);
  SERVICE(accesscontrol::AccessControl, AccessControl);

  // WireDataSources fills the slots from here to SecretMigrations. This one has the same type as
  // TeamPermissions, FolderPermissions, DashboardPermissions and ServiceAccountPermissions, so the
  // compiler does not notice when one is passed for another.
  SERVICE(accesscontrol::PermissionsService, DataSourcePermissions);
  SERVICE(datasources::DataSourceService, DataSources);
  SERVICE(datasources::CacheService, DataSourceCache);
  // The alert extractor gets this slot as its DataSourcePermissions, not the slot of that name
  // above.
  SERVICE(datasources::permissions::DatasourcePermissionsService, DataSourceFilter);
  SERVICE(correlations::Service, Correlations);
  SERVICE(pluginsettings::Service, PluginSettings);
  SERVICE(plugincontext::Provider, PluginContexts);
  SERVICE(secrets::kvstore::migrations::SecretMigrationProvider, SecretMigrations);

  SERVICE(models::ActiveTokenService, ActiveTokens);

  SERVICE(org::Service, Orgs);
  SERVICE(quota::Service, Quotas);
  SERVICE(star::Service, Stars);
  SERVICE(tag::Service, Tags);
  SERVICE(team::Service, Teams);
  SERVICE(preference::Service, Preferences);
  SERVICE(teamguardian::TeamGuardian, TeamGuardian);
  SERVICE(tempuser::Service, TempUsers);
  SERVICE(playlist::Service, Playlists);
  SERVICE(queryhistory::Service, QueryHistory);
  SERVICE(shorturls::Service, ShortURLs);

  SERVICE(store::EntityEventsService, EntityEvents);
  SERVICE(dashboards::Store, DashboardStore);

  SERVICE(accesscontrol::PermissionsService, TeamPermissions);
  SERVICE(accesscontrol::PermissionsService, FolderPermissions);
  SERVICE(accesscontrol::PermissionsService, DashboardPermissions);

  // Filled in two stages: WireAlertExtraction creates the struct with the stores and the
  // extractor, and WireLegacyAlerting adds Notifications and Engine once Dashboards, Annotations,
  // Rendering and the mail side are there. In between, those two slots are unset.
  SERVICE(wiring::LegacyAlerting, LegacyAlerting);

  SERVICE(guardian::Guardians, Guardians);
  SERVICE(dashboards::DashboardService, Dashboards);
  SERVICE(dashboards::DashboardProvisioningService, DashboardProvisioning);
  SERVICE(dashboards::PluginService, DashboardsOfPlugins);
  SERVICE(search::Service, DashboardSearch);
  SERVICE(dashboards::FolderService, Folders);
  SERVICE(libraryelements::Service, LibraryElements);
  SERVICE(librarypanels::Service, LibraryPanels);
  SERVICE(plugindashboards::Service, PluginDashboards);
  SERVICE(dashboardimport::Service, DashboardImport);
  SERVICE(plugindashboards::service::DashboardUpdater, PluginDashboardUpdater);
  SERVICE(dashboardsnapshots::Service, DashboardSnapshots);
  SERVICE(dashver::Service, DashboardVersions);

  SERVICE(user::Service, Users);
  SERVICE(searchusers::OSSService, UserSearch);

  SERVICE(wiring::Storage, Storage);

  SERVICE(wiring::Live, Live);

  SERVICE(annotations::Repository, Annotations);
  SERVICE(annotations::Cleaner, AnnotationCleaner);
  SERVICE(comments::PermissionChecker, CommentPermissions);
  SERVICE(comments::Service, Comments);

  SERVICE(apikey::Service, APIKeys);
  SERVICE(serviceaccounts::Store, ServiceAccountStore);
  SERVICE(accesscontrol::PermissionsService, ServiceAccountPermissions);
  SERVICE(serviceaccounts::Service, ServiceAccounts);
  // Shares its type with UsageReports, AuthInfoMetrics, AuthTokenCleanup and MailQueue, so here
  // too the slot's name alone tells them apart.
  SERVICE(registry::BackgroundService, ServiceAccountMetrics);

  SERVICE(loginservice::AuthInfoService, AuthInfo);
  SERVICE(registry::BackgroundService, AuthInfoMetrics);
  SERVICE(models::UserTokenService, AuthTokens);
  SERVICE(registry::BackgroundService, AuthTokenCleanup);
  SERVICE(loginattempt::Service, LoginAttempts);
  SERVICE(loginservice::Service, LoginService);
  SERVICE(ldap::ConfigFile, LDAPConfig);
  SERVICE(const ldap::Groups, LDAPGroups);
  SERVICE(login::Authenticator, Authenticator);
  SERVICE(api::SignIn, SignIn);
  SERVICE(social::Service, Social);
  SERVICE(oauthtoken::OAuthTokenService, OAuthTokens);
  SERVICE(models::JWTService, JWT);
  SERVICE(contexthandler::ContextHandler, ContextHandler);

  SERVICE(const expr::Service, Expressions);
  SERVICE(query::Service, Queries);
  SERVICE(publicdashboards::PublicDashboardServiceImpl, PublicDashboards);
  SERVICE(datasourceproxy::DataSourceProxyService, DataProxy);

  // Passed to the legacy notifiers. LegacyAlerting has a slot of the same name but of another
  // type, alerting::AlertNotificationService.
  SERVICE(notifications::Service, Notifications);
  SERVICE(notifications::PasswordResets, PasswordResets);
  SERVICE(registry::BackgroundService, MailQueue);

  SERVICE(wiring::Alerting, Alerting);

  SERVICE(cleanup::CleanUpService, CleanUp);
  SERVICE(updatechecker::ZephrinService, UpdateChecker);
  SERVICE(updatechecker::PluginsService, PluginUpdateChecker);

  // Dereferenced by WireHTTPServer, so it must be filled before that call, as must ContextHandler
  // and PluginRoutes.
  SERVICE(const api::IndexPage, IndexPage);
  SERVICE(navtree::Service, NavTree);

  SERVICE(wiring::Search, Search);
  SERVICE(wiring::Provisioning, Provisioning);

  SERVICE(csrf::Service, Csrf);
  SERVICE(api::HTTPServer, HTTPServer);

  SERVICE(metrics::InternalMetricsService, InternalMetrics);
  SERVICE(server::Server, Server);

 private:
  // Oldest service first, since Keep appends. Objects without a slot, such as the migrations of
  // WireFoundation, are held here as well. The element type lets unrelated services share one
  // vector; a plain unique_ptr<void> could not, as its default deleter cannot destroy a void.
  std::vector<std::shared_ptr<const void>> owned;
};

}  // namespace lumeris::wiring
