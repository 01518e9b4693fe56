/*
 * Serves the routes by which an administrator reads, replaces or deletes the stored choice of who
 * gets an organisation's alerts, and two routes that show what is in force. RegisterRoutes binds
 * the handlers; a request then passes its guard, and the handler works on the organisation in the
 * request's context, not on one named in the body. The handlers keep no state of their own: what
 * one request saves, the next reads back through the store. A failing step ends its handler early,
 * since TRY and TRY_OR return the answer that belongs to the error.
 */
#include "pkg/services/ngalert/api/admin/admin.h"

#include <algorithm>
#include <functional>

#include "pkg/api/request/request.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/sender/external_alertmanagers.h"
#include "pkg/services/ngalert/store/admin_configurations.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::models::ReqContext;
using models::AdminConfiguration;
using models::AlertmanagersChoice;

/// The configuration as it is posted and shown.
struct NGalertConfig {
  // May be empty; together with the choice "external" that needs a data source that takes the
  // alerts.
  std::vector<std::string> Alertmanagers;
  // Text as the client sent it. Left out or empty, it leaves the default of AdminConfiguration in
  // place.
  std::string AlertmanagersChoice;
};
DESCRIBE(NGalertConfig, FIELD(Alertmanagers, .json = "alertmanagers"),
         FIELD(AlertmanagersChoice, .json = "alertmanagersChoice"));

// Starts from an empty array, so an organisation without alert managers shows as [] and not as
// null.
json::Value Listed(const std::vector<url::URL>& alertmanagers) {
  json::Value listed = json::Value::Array();
  for (const url::URL& alertmanager : alertmanagers) {
    listed.Append(json::Value::Object({{"url", alertmanager.String()}}));
  }
  return listed;
}

}  // namespace

// Binds `this` into each handler, so the object has to stay where it is for as long as the routes
// are served.
void AdminConfigurationAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  using middleware::RequireOrgAdmin;
  const Middleware authorize(services.AccessControl);
  const Endpoints endpoints(routes, services.Metrics);
  endpoints.Get("/api/v1/ngalert/admin_config", RequireOrgAdmin,
                std::bind_front(&AdminConfigurationAPI::GetConfiguration, this));
  endpoints.Post("/api/v1/ngalert/admin_config", RequireOrgAdmin,
                 std::bind_front(&AdminConfigurationAPI::PostConfiguration, this));
  endpoints.Delete("/api/v1/ngalert/admin_config", RequireOrgAdmin,
                   std::bind_front(&AdminConfigurationAPI::DeleteConfiguration, this));
  endpoints.Get("/api/v1/ngalert/alertmanagers", RequireOrgAdmin,
                std::bind_front(&AdminConfigurationAPI::GetAlertmanagers, this));
  // Unlike the four routes above, this one doesn't ask for an administrator: a single one of the
  // six permissions meets EvalAny, and RequireSignedIn is the fallback handed to the guard.
  endpoints.Get("/api/v1/ngalert",
                authorize(middleware::RequireSignedIn,
                          EvalAny(ActionAlertingInstanceRead, ActionAlertingInstancesExternalRead,
                                  ActionAlertingRuleRead, ActionAlertingRuleExternalRead,
                                  ActionAlertingNotificationsRead, ActionAlertingNotificationsExternalRead)),
                std::bind_front(&AdminConfigurationAPI::GetStatus, this));
}

// Tells an organisation that has stored nothing (404) from a store that failed (500).
response::Response AdminConfigurationAPI::GetConfiguration(ReqContext& c) const {
  const AdminConfiguration stored = TRY_OR(
      services.Configurations.GetAdminConfiguration(c.Ctx(), c.OrgID),
      error.Is(store::ErrAdminConfigurationMissing)
          ? ErrResp(http::StatusNotFound, error)
          : ErrResp(http::StatusInternalServerError, error, "failed to fetch admin configuration from the database"));
  return response::JSON(http::StatusOK, NGalertConfig{stored.Alertmanagers, std::string(String(stored.SendAlertsTo))});
}

response::Response AdminConfigurationAPI::PostConfiguration(ReqContext& c) const {
  auto posted = TRY(request::Bound<NGalertConfig>(c));
  // The organisation comes from the caller's context, so a body can't name another. The move takes
  // just the list; the choice in `posted` is still read below.
  AdminConfiguration configuration{.OrgID = c.OrgID, .Alertmanagers = std::move(posted.Alertmanagers)};
  if (!posted.AlertmanagersChoice.empty()) {
    configuration.SendAlertsTo =
        TRY_OR(models::StringToAlertmanagersChoice(posted.AlertmanagersChoice),
               response::Error(http::StatusBadRequest, "Invalid alertmanager choice specified", error));
  }
  // Data sources are fetched only for "external" with an empty list. One posted address or one
  // data source that handles alerts is enough; with neither, the choice would leave the alerts
  // without a receiver.
  if (configuration.SendAlertsTo == AlertmanagersChoice::External && configuration.Alertmanagers.empty() &&
      !TRY(HasExternalAlertmanager(c))) {
    return response::Error(http::StatusBadRequest,
                           "At least one Alertmanager must be provided or configured as a datasource that handles "
                           "alerts to choose this option");
  }
  // Nothing is stored until this has passed, so a refused body leaves the earlier configuration as
  // it was.
  TRY_OR(configuration.Validate(), ErrResp(http::StatusBadRequest, error, "failed to validate admin configuration"));
  TRY_OR(services.Configurations.UpdateAdminConfiguration(c.Ctx(), configuration),
         ErrResp(http::StatusBadRequest, error, "failed to save the admin configuration to the database"));
  return response::JSON(http::StatusCreated, json::Value::Object({{"message", "admin configuration updated"}}));
}

response::Response AdminConfigurationAPI::DeleteConfiguration(ReqContext& c) const {
  TRY_OR(services.Configurations.DeleteAdminConfiguration(c.Ctx(), c.OrgID),
         ErrResp(http::StatusInternalServerError, error));
  return response::Success("admin configuration deleted");
}

// Both lists come from the provider, not from the stored configuration, so an address just posted
// may not show here yet.
response::Response AdminConfigurationAPI::GetAlertmanagers(ReqContext& c) const {
  const json::Value data = json::Value::Object(
      {{"activeAlertManagers", Listed(services.ExternalAlertmanagers.AlertmanagersFor(c.OrgID))},
       {"droppedAlertManagers", Listed(services.ExternalAlertmanagers.DroppedAlertmanagersFor(c.OrgID))}});
  return response::JSON(http::StatusOK, json::Value::Object({{"status", "success"}, {"data", data}}));
}

response::Response AdminConfigurationAPI::GetStatus(ReqContext& c) const {
  AlertmanagersChoice choice = AlertmanagersChoice::Internal;
  // Kept as a Result and not unwrapped with TRY_OR, because a missing configuration is normal
  // here: the choice stays Internal, where GetConfiguration would answer 404. Other errors give
  // 500, so a broken store doesn't pass for Internal.
  const Result<AdminConfiguration> stored = services.Configurations.GetAdminConfiguration(c.Ctx(), c.OrgID);
  if (stored) {
    choice = stored->SendAlertsTo;
  } else if (!stored.Is(store::ErrAdminConfigurationMissing)) {
    return ErrResp(http::StatusInternalServerError, stored.Err(), "failed to fetch configuration from the database");
  }
  return response::JSON(http::StatusOK, json::Value::Object({{"alertmanagersChoice", String(choice)}}));
}

response::OrAnswer<bool> AdminConfigurationAPI::HasExternalAlertmanager(const ReqContext& c) const {
  const std::vector<datasources::DataSource> found = TRY_OR(
      services.DataSources.GetDataSourcesByType(c.Ctx(), {c.OrgID, "alertmanager"}),
      response::Error(http::StatusInternalServerError, "Couldn't fetch the external Alertmanagers from datasources",
                      errors::Format("failed to fetch datasources for org: %w", error)));
  // One data source with the flag set is enough; an organisation without data sources of this type
  // gives false.
  return std::ranges::any_of(found, [](const datasources::DataSource& dataSource) {
    return dataSource.JsonData.Get("handleZephrinManagedAlerts").MustBool();
  });
}

}  // namespace lumeris::ngalert::api
