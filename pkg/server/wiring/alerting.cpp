/*
 * Builds unified alerting in layers, each of which reads what the layer before left in the
 * `Alerting` struct. The store and the provisioning services come first and are made in any case;
 * the rest only when unified alerting is enabled. Then follow the metrics, the delivery of alerts
 * to the alert managers, the evaluation of rules that feeds the delivery, and last the service
 * that ties them together. The graph keeps every object, and the struct holds only the way to
 * them. The first failure ends the block and is returned.
 */
#include "pkg/server/wiring/alerting.h"

#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/ngalert/eval/evalimpl/evaluator.h"
#include "pkg/services/ngalert/fixed_roles.h"
#include "pkg/services/ngalert/image/imageimpl/image_service.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/ngalert.h"
#include "pkg/services/ngalert/notifier/notifierimpl/registry.h"
#include "pkg/services/ngalert/provisioning/alert_rules.h"
#include "pkg/services/ngalert/provisioning/contact_points.h"
#include "pkg/services/ngalert/provisioning/mute_timings.h"
#include "pkg/services/ngalert/provisioning/notification_policies.h"
#include "pkg/services/ngalert/provisioning/templates.h"
#include "pkg/services/ngalert/schedule/scheduleimpl/scheduler.h"
#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"
#include "pkg/services/ngalert/state/stateimpl/manager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/screenshot/screenshotimpl/headless.h"
#include "pkg/services/screenshot/unavailable.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {
namespace {

using ngalert::AlertNG;
using ngalert::eval::EvaluatorImpl;
using ngalert::schedule::Scheduler;
using ngalert::sender::AlertsRouter;
using ngalert::state::ManagerImpl;
using ngalert::store::DBstore;
using screenshot::HeadlessScreenshotService;

// Everything later in this file stands on this one store, which is passed on under many roles:
// rules, provenances, configurations, organisations, images, admin configuration and alert
// instances. It needs folders, dashboards and guardians, so the block for dashboards has to run
// before this one.
void WireStore(Graph& graph, Alerting& alerting) {
  alerting.Store = graph.Keep(std::make_unique<DBstore>(DBstore::Dependencies{.Cfg = graph.Cfg->UnifiedAlerting,
                                                                              .SQLStore = *graph.SQLStore,
                                                                              .Logger = log::New("ngalert"),
                                                                              .FolderService = *graph.Folders,
                                                                              .AccessControl = *graph.AccessControl,
                                                                              .DashboardService = *graph.Dashboards,
                                                                              .Guardians = *graph.Guardians,
                                                                              .Clock = *graph.Clock}));
}

// Runs whether or not unified alerting is enabled, so it may read only the store from `Alerting`.
// A use of `Metrics` or `MultiOrgAlertmanager` here would find an empty slot, since both are
// filled later and only when alerting is on.
void WireProvisioning(Graph& graph, Alerting& alerting) {
  using namespace ngalert::provisioning;  // NOLINT(google-build-using-namespace): the services.
  // The same store is named twice because it fills two separate roles beside the database. Contact
  // points, mute timings, policies and templates share this bundle; alert rules list their
  // services on their own, since they need the quotas too.
  const Stores stores{*graph.SQLStore, *alerting.Store, *alerting.Store};
  alerting.AlertRules =
      graph.Keep(std::make_unique<AlertRuleService>(AlertRuleService::Services{.Cfg = graph.Cfg->UnifiedAlerting,
                                                                               .DB = *graph.SQLStore,
                                                                               .Rules = *alerting.Store,
                                                                               .Provenances = *alerting.Store,
                                                                               .Quotas = *graph.Quotas}));
  // Contact points are the one provisioning service here that is also given the secrets, so the
  // block that fills `Secrets` must come earlier.
  alerting.ContactPoints = graph.Keep(std::make_unique<ContactPointService>(ContactPointService::Services{
      .Stores = stores, .Secrets = *graph.Secrets, .NotificationServices = graph.Cfg->NotificationServices}));
  alerting.MuteTimings = graph.Keep(std::make_unique<MuteTimingService>(stores));
  alerting.Policies = graph.Keep(std::make_unique<NotificationPolicyService>(stores, graph.Cfg->UnifiedAlerting));
  alerting.Templates = graph.Keep(std::make_unique<TemplateService>(stores));
}

/// The way from an alert to its notifications. Afterwards every organisation's configuration is in force.
Result<> WireDelivery(Graph& graph, Alerting& alerting) {
  // Needs `alerting.Metrics`, which `WireAlerting` creates just before. The registry is in the
  // graph before its configurations are loaded, so the load below works on the object that the
  // other services will use.
  alerting.MultiOrgAlertmanager =
      graph.Keep(TRY(ngalert::notifier::Registry::New({.Cfg = *graph.Cfg,
                                                       .Configurations = *alerting.Store,
                                                       .Orgs = *alerting.Store,
                                                       .Provenances = *alerting.Store,
                                                       .Images = *alerting.Store,
                                                       .KVStore = *graph.KVStore,
                                                       .Secrets = *graph.Secrets,
                                                       .Notifications = *graph.Notifications,
                                                       .Metrics = alerting.Metrics->MultiOrgAlertmanager,
                                                       .Clock = *graph.Clock})));
  // Loads the alert managers during the wiring, before anything that could send them an alert has
  // been built. A failure here is fatal to the whole block; `%w` wraps the cause, so a caller can
  // still examine it behind the added text.
  TRY_OR(alerting.MultiOrgAlertmanager->LoadAndSyncAlertmanagersForOrgs({}),
         errors::Format("failed to initialize alerting because multiorg alertmanager manager failed to warm up: %w",
                        error));
  // Sits between the scheduler and the alert managers, so it can only be built once
  // `MultiOrgAlertmanager` is filled. It also takes the data sources.
  alerting.AlertsRouter = graph.Keep(
      std::make_unique<AlertsRouter>(AlertsRouter::Dependencies{.Cfg = graph.Cfg->UnifiedAlerting,
                                                                .MultiOrgNotifier = *alerting.MultiOrgAlertmanager,
                                                                .AdminConfigStore = *alerting.Store,
                                                                .DataSourceService = *graph.DataSources,
                                                                .Clock = *graph.Clock}));
  // The router applies its stored configuration before `WireEvaluation` hands it to the scheduler
  // as the receiver of alerts. As above, a failure ends the block with the cause wrapped.
  TRY_OR(
      alerting.AlertsRouter->SyncAndApplyConfigFromDatabase({}),
      errors::Format("failed to initialize alerting because alert notifications router failed to warm up: %w", error));
  return {};
}

// Gives the caller a screenshot service in either case, so that the image service needs no special
// case for captures being off. The graph keeps the object, which is why a reference to it may
// leave this function.
screenshot::ScreenshotService& ScreenshotsFor(Graph& graph, const Alerting& alerting) {
  if (!graph.Cfg->UnifiedAlerting.Screenshots.Capture) {
    return *graph.Keep(std::make_unique<screenshot::ScreenshotUnavailableService>());
  }
  // Only this branch reads `graph.Rendering`, so the renderer matters just when captures are on.
  // The limit on concurrent captures comes from the legacy alerting settings, not from those of
  // unified alerting: a `RenderLimit` of 5 there becomes a `ConcurrentLimit` of 5 here.
  return *graph.Keep(std::make_unique<HeadlessScreenshotService>(
      HeadlessScreenshotService::Dependencies{.Dashboards = *graph.Dashboards,
                                              .Renderer = *graph.Rendering->Service,
                                              .Clock = *graph.Clock,
                                              .Metrics = alerting.Metrics->Registerer,
                                              .ConcurrentLimit = graph.Cfg->LegacyAlerting.RenderLimit}));
}

/// The way from a rule to its alerts.
Result<> WireEvaluation(Graph& graph, Alerting& alerting) {
  // Parsed first, so that a malformed address ends the step before any of its services is built.
  // The state manager and the scheduler both get this value.
  const url::URL appURL = TRY(url::Parse(graph.Cfg->AppURL));
  // The image service has no slot in `Alerting`: the graph keeps it, and the state manager is its
  // one user here. The screenshot service is made within this call and kept in the same way.
  auto* images = graph.Keep(TRY(image::NewScreenshotImageServiceFromCfg({.Cfg = *graph.Cfg,
                                                                         .Store = *alerting.Store,
                                                                         .Screenshots = ScreenshotsFor(graph, alerting),
                                                                         .Clock = *graph.Clock,
                                                                         .Metrics = alerting.Metrics->Registerer})));
  // True as soon as one peer is configured: an empty list gives false, a list with one entry gives
  // true.
  const bool hasPeers = !graph.Cfg->UnifiedAlerting.HAPeers.empty();
  // A function and not a number, so each call asks the alert managers for the position at that
  // time instead of freezing the one from the start. It captures a reference to the alert managers
  // themselves, not to the slot, so they must live as long as the state manager may call it.
  const auto position = [&alertmanagers = *alerting.MultiOrgAlertmanager] { return alertmanagers.Position(); };
  // Takes the rules and the alert instances from the same store. `Annotations` comes from another
  // block, which therefore has to run before alerting.
  alerting.StateManager =
      graph.Keep(std::make_unique<ManagerImpl>(ManagerImpl::Dependencies{.Metrics = *alerting.Metrics,
                                                                         .ExternalURL = appURL,
                                                                         .RuleStore = *alerting.Store,
                                                                         .InstanceStore = *alerting.Store,
                                                                         .KVStore = *graph.KVStore,
                                                                         .DashboardService = *graph.Dashboards,
                                                                         .ImageService = *images,
                                                                         .Clock = *graph.Clock,
                                                                         .AnnotationsRepo = *graph.Annotations,
                                                                         .HasPeers = hasPeers,
                                                                         .Position = position}));
  // Depends on nothing else built in this file, only on the graph, so its one constraint is to
  // come before the scheduler.
  alerting.Evaluator =
      graph.Keep(std::make_unique<EvaluatorImpl>(EvaluatorImpl::Dependencies{.Cfg = *graph.Cfg,
                                                                             .DataSourceCache = *graph.DataSourceCache,
                                                                             .ExpressionService = *graph.Expressions,
                                                                             .Clock = *graph.Clock}));
  // Built last in this step because it joins the others: it is given the evaluator, the state
  // manager, and the router from `WireDelivery` as the place to send alerts.
  alerting.Schedule =
      graph.Keep(std::make_unique<Scheduler>(Scheduler::Dependencies{.Cfg = graph.Cfg->UnifiedAlerting,
                                                                     .Clock = *graph.Clock,
                                                                     .Evaluator = *alerting.Evaluator,
                                                                     .RuleStore = *alerting.Store,
                                                                     .StateManager = *alerting.StateManager,
                                                                     .AlertsSender = *alerting.AlertsRouter,
                                                                     .Metrics = alerting.Metrics->Scheduler,
                                                                     .AppURL = appURL}));
  return {};
}

}  // namespace

// The calls below are in order of dependence, and none can move up: each step dereferences slots
// that an earlier one fills.
Result<> WireAlerting(Graph& graph) {
  Alerting& alerting = *graph.Keep(std::make_unique<Alerting>());
  // Set before the parts are built and also when alerting is off, so `graph.Alerting` alone
  // doesn't tell whether alerting is enabled. Code that uses the later slots has to check them or
  // the setting.
  graph.Alerting = &alerting;
  WireStore(graph, alerting);
  WireProvisioning(graph, alerting);
  // Being switched off is a success, not an error. The store and the provisioning services stay
  // available, the slots below stay empty, and the fixed roles of alerting are not declared.
  if (!graph.Cfg->UnifiedAlerting.IsEnabled()) {
    return {};
  }
  alerting.ExpiredImages = graph.Keep(std::make_unique<image::ExpiredImages>(*alerting.Store));
  // Must come before both steps below, as each reads members through `alerting.Metrics`.
  alerting.Metrics = graph.Keep(std::make_unique<ngalert::metrics::NGAlert>(graph.Metrics->Registry()));
  // Delivery goes first because evaluation takes both of its results: the alert managers for the
  // position among peers, and the router for the alerts.
  TRY(WireDelivery(graph, alerting));
  TRY(WireEvaluation(graph, alerting));
  // Parsed again because `WireEvaluation` keeps its copy to itself. The same text has already
  // passed there, or this line would not be reached.
  const url::URL appURL = TRY(url::Parse(graph.Cfg->AppURL));
  // The router is given twice, once as itself and once in its role as sender of alerts. All the
  // other alerting services must exist by now.
  alerting.Service =
      graph.Keep(std::make_unique<AlertNG>(AlertNG::Dependencies{.Cfg = graph.Cfg->UnifiedAlerting,
                                                                 .Bus = *graph.Bus,
                                                                 .RuleStore = *alerting.Store,
                                                                 .StateManager = *alerting.StateManager,
                                                                 .Schedule = *alerting.Schedule,
                                                                 .MultiOrgAlertmanager = *alerting.MultiOrgAlertmanager,
                                                                 .AlertsRouter = *alerting.AlertsRouter,
                                                                 .AlertsSender = *alerting.AlertsRouter,
                                                                 .AppURL = appURL,
                                                                 .Clock = *graph.Clock}));
  // The outcome of this declaration is the outcome of the block. If it fails, the services above
  // are already in the graph, so a filled `Service` slot is no proof that the wiring succeeded.
  return ngalert::DeclareFixedRoles(*graph.AccessService);
}

}  // namespace lumeris::wiring
