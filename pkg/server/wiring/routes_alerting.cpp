/*
 * Registers the routes of unified alerting, or none when the alerting service was not made. The
 * areas draw on two sources: general services from the graph and the alerting parts grouped in
 * graph.Alerting. They share one metrics object, and several share the same rule store under
 * different field names. The three areas for external rulers, queries and alertmanagers are built
 * from a single set of services.
 */
#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/ngalert/api/admin/admin.h"
#include "pkg/services/ngalert/api/alertmanager/alertmanager.h"
#include "pkg/services/ngalert/api/external/vindra.h"
#include "pkg/services/ngalert/api/prometheus/prometheus.h"
#include "pkg/services/ngalert/api/provisioning/provisioning.h"
#include "pkg/services/ngalert/api/ruler/ruler.h"
#include "pkg/services/ngalert/api/testing/testing.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

void WireAlertingRoutes(Graph& graph) {
  // The Alerting group itself has to exist even when alerting is off, because it is dereferenced
  // before its Service is tested.
  const Alerting& alerting = *graph.Alerting;
  // An empty Service stands for alerting being off. Leaving here keeps the code below from
  // dereferencing the other alerting parts, which are not tested one by one.
  if (!alerting.Service) {
    return;
  }
  // The reference can be non-const although alerting is const, because constness does not carry
  // through the Metrics pointer. All the areas below report into this one object.
  ngalert::metrics::API& metrics = alerting.Metrics->API;
  // Only the UnifiedAlerting section of the configuration is passed, not the whole Cfg. Rules and
  // Provenances are both filled by the one alerting.Store, so rules and their provenance are
  // handled by the same object.
  Serve<ngalert::api::RulerAPI>(graph, {.Cfg = graph.Cfg->UnifiedAlerting,
                                        .AccessControl = *graph.AccessControl,
                                        .Quotas = *graph.Quotas,
                                        .DB = *graph.SQLStore,
                                        .Dashboards = *graph.Dashboards,
                                        .Guardians = *graph.Guardians,
                                        .Rules = *alerting.Store,
                                        .Provenances = *alerting.Store,
                                        .Schedule = *alerting.Schedule,
                                        .Evaluator = *alerting.Evaluator,
                                        .Metrics = metrics});
  Serve<ngalert::api::PrometheusAPI>(graph, {.AccessControl = *graph.AccessControl,
                                             .Rules = *alerting.Store,
                                             .States = *alerting.StateManager,
                                             .Metrics = metrics});
  // Uses the same Evaluator as the ruler area, so a change to how it evaluates affects trial runs
  // and the ruler alike.
  Serve<ngalert::api::TestingAPI>(graph, {.AccessControl = *graph.AccessControl,
                                          .Evaluator = *alerting.Evaluator,
                                          .DataSourceCache = *graph.DataSourceCache,
                                          .DataProxy = *graph.DataProxy,
                                          .Clock = *graph.Clock,
                                          .Metrics = metrics});
  // Shared by the next three areas, whose Services type must therefore accept a VindraServices.
  // The struct is a local and is gone when this function returns, so an area has to take what it
  // needs out of it while being constructed and must not keep a reference to the struct.
  const ngalert::api::VindraServices external{.AccessControl = *graph.AccessControl,
                                              .DataSourceCache = *graph.DataSourceCache,
                                              .DataProxy = *graph.DataProxy,
                                              .Metrics = metrics};
  // The area is named explicitly because the compiler cannot deduce Area from a parameter of type
  // Area::Services.
  Serve<ngalert::api::VindraRuler>(graph, external);
  Serve<ngalert::api::VindraProm>(graph, external);
  Serve<ngalert::api::VindraAM>(graph, external);
  Serve<ngalert::api::AlertmanagerAPI>(
      graph,
      {.AccessControl = *graph.AccessControl, .Alertmanagers = *alerting.MultiOrgAlertmanager, .Metrics = metrics});
  // Here alerting.Store serves in a third role, as the source of Configurations, while the
  // external alertmanagers are reached through the AlertsRouter.
  Serve<ngalert::api::AdminConfigurationAPI>(graph, {.AccessControl = *graph.AccessControl,
                                                     .DataSources = *graph.DataSources,
                                                     .Configurations = *alerting.Store,
                                                     .ExternalAlertmanagers = *alerting.AlertsRouter,
                                                     .Metrics = metrics});
  // Provisioning goes through a separate service for each kind of resource instead of taking
  // alerting.Store directly.
  Serve<ngalert::api::ProvisioningAPI>(graph, {.AccessControl = *graph.AccessControl,
                                               .AlertRules = *alerting.AlertRules,
                                               .ContactPoints = *alerting.ContactPoints,
                                               .MuteTimings = *alerting.MuteTimings,
                                               .Policies = *alerting.Policies,
                                               .Templates = *alerting.Templates,
                                               .Metrics = metrics});
}

}  // namespace lumeris::wiring
