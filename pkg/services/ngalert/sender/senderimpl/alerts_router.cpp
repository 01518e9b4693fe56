/*
 * Keeps a route for each organisation that says whether its alerts go to the local notifier, to
 * external alert managers or to both. A polling loop reads the admin configurations, adds alert
 * managers found among the data sources, and creates, updates or stops the external senders
 * accordingly. Sending works on a copy of the route taken under the mutex, so it does not wait for
 * a sync. When a sync fails, the senders that run are kept, so a passing fault in the database
 * does not cut off an organisation's alerts.
 */
#include "pkg/services/ngalert/sender/senderimpl/alerts_router.h"

#include "base/http/transport.h"
#include "base/tasks/wait.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/validation.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/notifier/alertmanagers.h"
#include "pkg/services/ngalert/sender/senderimpl/external_alertmanager.h"
#include "pkg/services/ngalert/store/admin_configurations.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::sender {
namespace {

using models::AlertmanagersChoice;

// For all data sources of one organisation together, including the decryption of their passwords.
constexpr Duration DataSourcesTimeout = 5s;

}  // namespace

AlertsRouter::AlertsRouter(const Dependencies& dependencies)
    : services(dependencies), transport(http::NewTransport()) {}

AlertsRouter::~AlertsRouter() = default;

bool AlertsRouter::Route::LeadsOnlyOutside() const {
  // Without a sender, or with one that has no alert managers, the answer is false even if the
  // organisation chose external ones. Its alerts then go to the local notifier rather than
  // nowhere.
  return SendAlertsTo == AlertmanagersChoice::External && External && !External->Alertmanagers().empty();
}

// Gives a copy, and an empty route for an unknown organisation. The copy shares ownership of the
// sender, which therefore outlives its removal from the map while a caller still uses it.
AlertsRouter::Route AlertsRouter::RouteFor(int64_t orgID) const {
  const std::lock_guard lock(mutex);
  const auto found = routes.find(orgID);
  return found != routes.end() ? found->second : Route();
}

void AlertsRouter::SetRoute(int64_t orgID, Route route) {
  const std::lock_guard lock(mutex);
  routes[orgID] = std::move(route);
}

Result<> AlertsRouter::SyncAndApplyConfigFromDatabase(const Context& ctx) {
  logger.Debug("start of admin configuration sync");
  // A failed read returns here, before `StopAllBut`, so the running senders stay.
  const auto configurations = TRY(services.AdminConfigStore.GetAdminConfigurations(ctx));
  logger.Debug("found admin configurations", "count", configurations.size());
  std::set<int64_t> orgsFound;
  for (const models::AdminConfiguration& configuration : configurations) {
    // Leaving early matters: with a half-filled `orgsFound`, the senders of the organisations not
    // reached yet would be stopped below.
    TRY(ctx.Check());
    // Not entered in `orgsFound`, so a sender left from earlier is stopped too.
    if (services.Cfg.DisabledOrgs.contains(configuration.OrgID)) {
      logger.Debug("skipping starting sender for disabled org", "org", configuration.OrgID);
    } else if (ApplyConfig(ctx, configuration)) {
      orgsFound.insert(configuration.OrgID);
    }
  }
  StopAllBut(orgsFound);
  logger.Debug("finish of admin configuration sync");
  return {};
}

/// Returns false when the organisation has no external alert managers.
bool AlertsRouter::ApplyConfig(const Context& ctx, models::AdminConfiguration configuration) {
  const int64_t orgID = configuration.OrgID;
  Route route = RouteFor(orgID);
  route.SendAlertsTo = configuration.SendAlertsTo;
  // Stored before the steps that can fail, so a new choice takes effect even if the data sources
  // cannot be read.
  SetRoute(orgID, route);
  // With a sender already there, the code goes on and keeps it up to date, although `Send` passes
  // it by while the choice is internal.
  if (!route.External && route.SendAlertsTo == AlertmanagersChoice::Internal) {
    logger.Debug("alerts are handled internally", "org", orgID);
    return true;
  }

  const auto fromDatasources = AlertmanagersFromDatasources(ctx, orgID);
  if (!fromDatasources) {
    logger.Error("failed to get alertmanagers from datasources", "org", orgID, "err", fromDatasources.Err());
    // True although nothing was applied: false would make the sync stop a sender that works.
    return true;
  }
  // A reference into `configuration`, so the hash below is taken with the addresses from the data
  // sources in place.
  std::vector<std::string>& urls = configuration.Alertmanagers;
  urls.insert(urls.end(), fromDatasources->begin(), fromDatasources->end());
  if (urls.empty()) {
    logger.Debug(route.External ? "no external alertmanager(s) configured, sender will be stopped"
                                : "no external alertmanagers configured",
                 "org", orgID);
    return false;
  }

  std::vector<std::string> shown;
  for (const std::string& url : urls) {
    if (const Result<url::URL> parsed = models::ParseAlertmanagerURL(url)) {
      // The full addresses can hold a user and a password, so the log gets scheme and host alone.
      shown.push_back(url::SchemeAndHost(url));
    } else {
      logger.Error("failed to parse alertmanager string", "org", orgID, "err", parsed.Err());
    }
  }
  std::string hash = configuration.AsSHA256();
  // Both are needed, as an equal hash means nothing without a sender that runs with it.
  if (route.External && route.ConfigHash == hash) {
    logger.Debug("sender configuration is the same as the one running, no-op", "org", orgID, "alertmanagers", shown);
    return true;
  }
  if (route.External) {
    logger.Debug("applying new configuration to sender", "org", orgID, "alertmanagers", shown);
  } else {
    logger.Info("creating new sender for the external alertmanagers", "org", orgID, "alertmanagers", shown);
    route.External = std::make_shared<ExternalAlertmanager>(services.Clock, transport);
  }
  if (const Result<> applied = route.External->ApplyConfig(urls)) {
    // Set on success alone. After a failure the hash still differs, so the next sync tries again,
    // with the sender stored below.
    route.ConfigHash = std::move(hash);
  } else {
    logger.Error("failed to apply configuration", "err", applied.Err(), "org", orgID);
  }
  SetRoute(orgID, std::move(route));
  return true;
}

Result<std::vector<std::string>> AlertsRouter::AlertmanagersFromDatasources(const Context& ctx, int64_t orgID) const {
  // Covers the query and the loop, so many slow decryptions cannot hold up the sync beyond the
  // limit.
  const CancelScope limited = ctx.WithTimeout(DataSourcesTimeout);
  const auto dataSources =
      TRY_OR(services.DataSourceService.GetDataSourcesByType(limited, {.OrgId = orgID, .Type = "alertmanager"}),
             errors::Format("failed to fetch datasources for org: %w", error));
  std::vector<std::string> urls;
  for (const datasources::DataSource& dataSource : dataSources) {
    if (!dataSource.JsonData.Get("handleZephrinManagedAlerts").MustBool()) {
      continue;
    }
    // A data source without a usable address is logged and left out; the others still count.
    Result<std::string> url = BuildExternalURL(limited, dataSource);
    if (url) {
      urls.push_back(std::move(url).Take());
    } else {
      logger.Error("failed to build external alertmanager URL", "org", dataSource.OrgId, "uid", dataSource.Uid, "err",
                   url.Err());
    }
  }
  TRY(limited.Check());  // Else some data sources may be missing only because the time was up.
  return urls;
}

Result<std::string> AlertsRouter::BuildExternalURL(const Context& ctx,
                                                   const datasources::DataSource& dataSource) const {
  url::URL url = TRY_OR(datasources::ValidateURL(dataSource.Type, dataSource.Url),
                        errors::Format("failed to parse alertmanager datasource url: %w", error));
  if (dataSource.BasicAuth) {
    std::string password = TRY(services.DataSourceService.DecryptedBasicAuthPassword(ctx, dataSource));
    // An error rather than an address without a password, which would lead to requests that cannot
    // log in.
    if (password.empty()) {
      return errors::New("basic auth enabled but no password set");
    }
    // From here on the address contains the password, so whoever logs the result must shorten it
    // first.
    url.User = url::UserInfo{dataSource.BasicAuthUser, std::move(password)};
  }
  return url.String();
}

void AlertsRouter::StopAllBut(const std::set<int64_t>& orgIDs) {
  // Senders are taken out of the routes under the mutex and stopped after it is released, so that
  // sending for other organisations does not wait for them.
  std::map<int64_t, std::shared_ptr<ExternalAlertmanager>> unused;
  {
    const std::lock_guard lock(mutex);
    for (auto& [orgID, route] : routes) {
      if (route.External && !orgIDs.contains(orgID)) {
        unused[orgID] = std::exchange(route.External, nullptr);
        // Cleared together with the sender, so a new one is configured even if the old
        // configuration returns.
        route.ConfigHash.clear();
      }
    }
  }
  for (const auto& [orgID, external] : unused) {
    logger.Info("stopping sender", "org", orgID);
    external->Stop();
    logger.Info("stopped sender", "org", orgID);
  }
}

Result<> AlertsRouter::Run(const Context& ctx) {
  // Sleeps first, so the first sync here comes one poll interval after the start. The loop ends
  // when the context does.
  while (tasks::Sleep(ctx, services.Clock, services.Cfg.AdminConfigPollInterval)) {
    const Result<> synced = SyncAndApplyConfigFromDatabase(ctx);
    // An error that comes from the end of the context is part of stopping and not worth a message.
    if (!synced && !ctx.IsDone()) {
      logger.Error("unable to sync admin configuration", "err", synced.Err());
    }
  }
  // No organisation is in the set, so this stops the senders of all of them.
  StopAllBut({});
  return {};
}

void AlertsRouter::Send(const Context& /*ctx*/, const models::AlertRuleKey& key,
                        const definitions::PostableAlerts& alerts) {
  const log::Logger ruleLogger = logger.New("rule_uid", key.UID, "org", key.OrgID);
  const size_t count = alerts.PostableAlerts.size();
  if (count == 0) {
    ruleLogger.Debug("no alerts to notify about");
    return;
  }
  // One copy for the whole call, so a sync in between cannot make the two deliveries follow
  // different routes.
  const Route route = RouteFor(key.OrgID);
  const bool isForOthers = route.LeadsOnlyOutside();
  if (isForOthers) {
    ruleLogger.Debug("no alerts to put in the notifier");
  } else {
    ruleLogger.Debug("sending alerts to local notifier", "count", count, "alerts", alerts);
  }
  const auto notifier = services.MultiOrgNotifier.IntakeFor(key.OrgID);
  // Counts as delivered once a local notifier exists and is meant to have the alerts. If it
  // refuses them, the error below is logged and not the one at the end.
  bool delivered = notifier.Ok() && !isForOthers;
  if (!notifier) {
    ruleLogger.Debug("local notifier was not found");
  } else if (const Result<> put = isForOthers ? (*notifier)->UpdateAlerts(alerts) : (*notifier)->PutAlerts(alerts);
             !put) {
    ruleLogger.Error("failed to put alerts in the local notifier", "count", count, "err", put.Err());
  }
  // Also true for an external choice whose sender has no alert managers; the local notifier then
  // got the alerts as well.
  if (route.External && route.SendAlertsTo != AlertmanagersChoice::Internal) {
    ruleLogger.Debug("sending alerts to external notifier", "count", count, "alerts", alerts);
    route.External->SendAlerts(alerts);
    delivered = true;
  }
  if (!delivered) {
    ruleLogger.Error(text::Format("no external or internal notifier - [%d] alerts not delivered", count));
  }
}

void AlertsRouter::RestoreAlerts(int64_t orgID, const notifier::FormerAlerts& alerts) {
  const bool areForOthers = RouteFor(orgID).LeadsOnlyOutside();
  // Wraps the given function, so the former alerts are fetched when the notifier asks for them. It
  // captures by reference and so must not be called after this method has returned.
  const notifier::FormerAlerts wanted = [&](const notifier::IsNotifiedAsFiring& isNotifiedAsFiring) {
    definitions::PostableAlerts former = alerts(isNotifiedAsFiring);
    if (areForOthers) {
      // If new alerts go outside alone, the local notifier gets back just those that it has
      // notified as firing. The labels must be set, as `value()` demands.
      std::erase_if(former.PostableAlerts,
                    [&](const auto& alert) { return !isNotifiedAsFiring(alert.Alert.Labels.value()); });
    }
    return former;
  };
  const auto notifier = services.MultiOrgNotifier.IntakeFor(orgID);
  if (!notifier) {
    logger.Debug("local notifier was not found", "org", orgID);
  } else if (const Result<> taken = (*notifier)->RestoreAlerts(wanted); !taken) {
    logger.Error("failed to put former alerts in the local notifier", "org", orgID, "err", taken.Err());
  }
}

std::vector<url::URL> AlertsRouter::AlertmanagersFor(int64_t orgID) const {
  const Route route = RouteFor(orgID);
  return route.External ? route.External->Alertmanagers() : std::vector<url::URL>();
}

std::vector<url::URL> AlertsRouter::DroppedAlertmanagersFor(int64_t /*orgID*/) const {
  return {};  // Whatever is found is sent to.
}

}  // namespace lumeris::ngalert::sender
