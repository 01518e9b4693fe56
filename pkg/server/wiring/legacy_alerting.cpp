/*
 * Builds the older alerting in two steps, with the dashboards in between. WireAlertExtraction
 * needs little more than the SQL store and the data sources, and leaves its stores and the
 * extractor in a LegacyAlerting struct. WireLegacyAlerting takes them from there for the engine
 * and the routes, and also needs Dashboards, Guardians, Annotations, Notifications and Rendering,
 * so the two calls cannot be swapped. Helpers without a slot, such as the notifier registry, are
 * still kept in the graph because several services refer to them.
 */
#include "pkg/server/wiring/legacy_alerting.h"

#include "pkg/api/alerting/alerts.h"
#include "pkg/api/alerting/notifications.h"
#include "pkg/plugins/client.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/alerting/alertsimpl/alerts.h"
#include "pkg/services/alerting/channelsimpl/service.h"
#include "pkg/services/alerting/channelsimpl/store.h"
#include "pkg/services/alerting/conditions/query.h"
#include "pkg/services/alerting/engineimpl/engine.h"
#include "pkg/services/alerting/engineimpl/extractor.h"
#include "pkg/services/alerting/notifications.h"
#include "pkg/services/alerting/notifiers/kinds.h"
#include "pkg/services/ngalert/notifier/catalogue/catalogue.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/legacydata/service/service.h"

namespace lumeris::wiring {
namespace {

// One table for both the extractor and the engine, so a condition type added here becomes known to
// the two together. With separate tables, an alert could be accepted on saving and then find no
// factory when it is evaluated.
const alerting::ConditionFactories Conditions = {{"query", alerting::conditions::NewQueryCondition}};

}  // namespace

void WireAlertExtraction(Graph& graph) {
  // The struct is on the heap and owned by the graph, so the reference and the slot set below stay
  // valid after this function returns.
  LegacyAlerting& alerting = *graph.Keep(std::make_unique<LegacyAlerting>());
  graph.LegacyAlerting = &alerting;
  alerting.Alerts = graph.Keep(alerting::ProvideAlertStore(*graph.SQLStore, *graph.Cfg, *graph.Clock));
  alerting.Channels = graph.Keep(std::make_unique<alerting::ChannelStore>(*graph.SQLStore, *graph.Clock));
  using alerting::DashAlertExtractorService;
  // Both stores come first, as Channels is dereferenced here. DataSourcePermissions is given
  // DataSourceFilter; the graph's slot called DataSourcePermissions has a different type.
  alerting.Extractor = graph.Keep(std::make_unique<DashAlertExtractorService>(
      DashAlertExtractorService::Services{.DataSourcePermissions = *graph.DataSourceFilter,
                                          .DataSources = *graph.DataSources,
                                          .Channels = *alerting.Channels,
                                          .Conditions = Conditions}));
}

void WireLegacyAlerting(Graph& graph) {
  // Dereferences the slot that WireAlertExtraction sets, so that function must have run before.
  LegacyAlerting& alerting = *graph.LegacyAlerting;
  // Stays a local pointer because LegacyAlerting has no slot for it. The notification service, the
  // engine and the notification routes below all get this one registry, and since it is kept
  // before them it is destroyed after them.
  auto* notifiers = graph.Keep(
      std::make_unique<alerting::NotifierRegistry>(alerting::notifiers::Kinds(graph.Cfg->NotificationServices),
                                                   alerting::NotifierServices{.Cfg = *graph.Cfg,
                                                                              .Encryption = *graph.Encryption,
                                                                              .Notifications = *graph.Notifications,
                                                                              .Clock = *graph.Clock}));
  alerting.Notifications = graph.Keep(alerting::ProvideAlertNotificationService({.Cfg = *graph.Cfg,
                                                                                 .Clock = *graph.Clock,
                                                                                 .Store = *alerting.Channels,
                                                                                 .Encryption = *graph.Encryption,
                                                                                 .Notifiers = *notifiers,
                                                                                 .Metrics = *graph.Metrics}));
  // Kept ahead of the engine, which takes it as DataRequests, and so outlives it.
  auto* requests = graph.Keep(std::make_unique<legacydata::service::Service>(legacydata::service::Service::Services{
      .Plugins = *graph.PluginClient, .OAuthTokens = *graph.OAuthTokens, .DataSources = *graph.DataSources}));
  auto* engine = graph.Keep(
      std::make_unique<alerting::Engine>(alerting::Engine::Dependencies{.Cfg = *graph.Cfg,
                                                                        .Clock = *graph.Clock,
                                                                        .Metrics = *graph.Metrics,
                                                                        .Tracer = *graph.Tracer,
                                                                        .UsageStats = *graph.UsageStats,
                                                                        .Extractor = *alerting.Extractor,
                                                                        .Conditions = Conditions,
                                                                        .DataSources = *graph.DataSources,
                                                                        .RequestValidator = *graph.RequestValidator,
                                                                        .DataRequests = *requests,
                                                                        .Dashboards = *graph.Dashboards,
                                                                        .Annotations = *graph.Annotations,
                                                                        .Alerts = *alerting.Alerts,
                                                                        .Channels = *alerting.Channels,
                                                                        .Notifiers = *notifiers,
                                                                        .Renderer = *graph.Rendering->Service}));
  // The slot has the type registry::BackgroundService, which hides the rest of the engine. The
  // routes below therefore use the local pointer with its full type.
  alerting.Engine = engine;

  // Also reads DashboardSearch and Guardians, so these slots must be filled before this function
  // is called, although the engine does not use them.
  Serve<api::AlertsAPI>(graph, {.Cfg = *graph.Cfg,
                                .Engine = *engine,
                                .Alerts = *alerting.Alerts,
                                .Search = *graph.DashboardSearch,
                                .Dashboards = *graph.Dashboards,
                                .Guardians = *graph.Guardians});
  // Takes the notifiers of both kinds of alerting. The catalogue for unified alerting is made here
  // and kept in the graph, since a plain temporary would be gone at the end of this statement.
  // Notifications is the service from the LegacyAlerting struct, not the graph's slot of that
  // name.
  Serve<api::AlertNotificationsAPI>(
      graph, {.Cfg = *graph.Cfg,
              .Notifications = *alerting.Notifications,
              .Encryption = *graph.Encryption,
              .LegacyNotifiers = *notifiers,
              .UnifiedNotifiers = *graph.Keep(std::make_unique<const ngalert::catalogue::Catalogue>())});
}

}  // namespace lumeris::wiring
