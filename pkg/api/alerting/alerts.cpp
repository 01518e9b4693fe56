#include "pkg/api/alerting/alerts.h"

#include "base/text/strings.h"
#include "pkg/api/dtos/alerting.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/alerting/engine.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/search/search.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::Alert;
using models::ReqContext;
using response::OrAnswer;
using response::Response;

constexpr std::string_view ListAlertsFailed = "List alerts failed";
constexpr int64_t MaxDashboards = 1000;

OrAnswer<int64_t> AlertIDParam(const ReqContext& c) {
  return request::IDParam(c, ":alertId");
}

dtos::AlertTestResult ResultOf(const alerting::EvalContext& tested) {
  dtos::AlertTestResult result{.Firing = tested.Firing,
                               .State = tested.Rule.State,
                               .ConditionEvals = tested.ConditionEvals,
                               .TimeMs = text::Format("%.3fms", tested.GetDurationMs()),
                               .Error = std::string(tested.Error ? tested.Error->Text() : "")};
  for (const alerting::EvalMatch& match : tested.EvalMatches) {
    result.EvalMatches.push_back({.Metric = match.Metric, .Value = match.Value});
  }
  for (const alerting::ResultLogEntry& entry : tested.Logs) {
    result.Logs.push_back({entry.Message, entry.Data});
  }
  return result;
}

}  // namespace

void AlertsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  routes.Group(
      "/api/alerts",
      [&](routing::RouteRegister& alerts) {
        alerts.Post("/test", Wrap(this, &AlertsAPI::AlertTest));
        alerts.Post("/:alertId/pause", middleware::RequireEditorRole, Wrap(this, &AlertsAPI::PauseAlert));
        alerts.Get("/:alertId", Wrap(this, &AlertsAPI::ValidateOrgAlert), Wrap(this, &AlertsAPI::GetAlert));
        alerts.Get("/", Wrap(this, &AlertsAPI::GetAlerts));
        alerts.Get("/states-for-dashboard", Wrap(this, &AlertsAPI::GetAlertStatesForDashboard));
      },
      middleware::RequireSignedIn);
  routes.Post("/api/admin/pause-all-alerts", middleware::RequireServerAdmin, Wrap(this, &AlertsAPI::PauseAllAlerts));
}

Response AlertsAPI::ValidateOrgAlert(ReqContext& c) const {
  const int64_t id = TRY(AlertIDParam(c));
  const Alert alert = TRY_OR(
      services.Alerts.GetAlertById(c.Ctx(), id),
      response::For(error, "Failed to get alert",
                    {{alerting::ErrAlertNotFound, http::StatusNotFound, "Alert not found", response::Cause::Dropped}}));
  if (alert.OrgId != c.OrgID) {
    return response::Error(http::StatusForbidden, "You are not allowed to edit/view alert");
  }
  if (!TRY_OR(MayView(c, alert), response::For(error, "Error while checking permissions for Alert"))) {
    return response::Error(http::StatusForbidden, "You are not allowed to edit/view alert");
  }
  return {};
}

Result<bool> AlertsAPI::MayView(const ReqContext& c, const Alert& alert) const {
  const auto dashboard =
      services.Dashboards.GetDashboard(c.Ctx(), {.Id = alert.DashboardId, .OrgId = c.OrgID, .WithoutData = true});
  if (dashboard.Is(dashboards::ErrDashboardNotFound)) {
    return true;
  }
  return services.Guardians.New(c.Ctx(), TRY(dashboard).Id, c.OrgID, c.User())->CanView();
}

Response AlertsAPI::GetAlertStatesForDashboard(ReqContext& c) const {
  const int64_t dashboardID = c.QueryInt64("dashboardId");
  if (dashboardID == 0) {
    return response::Error(http::StatusBadRequest, "Missing query parameter dashboardId");
  }
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Alerts.GetAlertStatesForDashboard(c.Ctx(), {c.OrgID, dashboardID}),
                               response::For(error, "Failed to fetch alert states")));
}

Response AlertsAPI::GetAlerts(ReqContext& c) const {
  std::vector<int64_t> dashboardIDs = QueryIDs(c, "dashboardId");
  const std::string title = c.Query("dashboardQuery");
  const std::vector<std::string> tags = c.QueryStrings("dashboardTag");
  if (!title.empty() || !tags.empty() || !c.QueryStrings("folderId").empty()) {
    const models::HitList hits =
        TRY_OR(services.Search.SearchHandler(c.Ctx(), {.Title = title,
                                                       .Tags = tags,
                                                       .SignedInUser = &c.User(),
                                                       .Limit = MaxDashboards,
                                                       .Type = "dash-db",
                                                       .DashboardIds = dashboardIDs,
                                                       .FolderIds = QueryIDs(c, "folderId"),
                                                       .Permission = models::PermissionType::View}),
               response::For(error, ListAlertsFailed));
    for (const models::Hit& hit : hits) {
      if (hit.Type == models::HitTypeDashboard && hit.ID > 0) {
        dashboardIDs.push_back(hit.ID);
      }
    }
    if (dashboardIDs.empty()) {
      return response::JSON(http::StatusOK, "[]");
    }
  }
  std::vector<models::AlertListItemDTO> alerts =
      TRY_OR(services.Alerts.HandleAlertsQuery(c.Ctx(), {.OrgId = c.OrgID,
                                                         .State = c.QueryStrings("state"),
                                                         .DashboardIDs = dashboardIDs,
                                                         .PanelId = c.QueryInt64("panelId"),
                                                         .Limit = c.QueryInt64("limit"),
                                                         .Query = c.Query("query"),
                                                         .User = &c.User()}),
             response::For(error, ListAlertsFailed));
  for (models::AlertListItemDTO& alert : alerts) {
    alert.Url = text::Concat(services.Cfg.AppSubURL, "/d/", alert.DashboardUid, "/", alert.DashboardSlug);
  }
  return response::JSON(http::StatusOK, alerts);
}

Response AlertsAPI::AlertTest(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::AlertTestCommand>(c));
  TRY_OR(command.Dashboard.Get("id").Int64(),
         response::Error(http::StatusBadRequest,
                         "The dashboard needs to be saved at least once before you can test an alert rule"));
  const Result<alerting::EvalContext> tested =
      services.Engine.AlertTest(c.Ctx(), c.OrgID, command.Dashboard, command.PanelId, c.User());
  if (tested) {
    return response::JSON(http::StatusOK, ResultOf(*tested));
  }
  if (const auto* invalid = tested.Err().As<alerting::ValidationError>()) {
    return response::Error(http::StatusUnprocessableEntity, invalid->Text(), tested.Err());
  }
  return response::For(
      tested.Err(), "Failed to test rule",
      {{datasources::DataSourceAccessDeniedError, http::StatusForbidden, "Access denied to datasource"}});
}

Response AlertsAPI::GetAlert(ReqContext& c) const {
  const int64_t id = TRY(AlertIDParam(c));
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Alerts.GetAlertById(c.Ctx(), id), response::For(error, ListAlertsFailed)));
}

OrAnswer<> AlertsAPI::RequireLegacyAlerting() const {
  if (!services.Cfg.LegacyAlerting.Enabled.value_or(false)) {
    return response::Error(http::StatusBadRequest, "legacy alerting is disabled, so this call has no effect.");
  }
  return {};
}

Response AlertsAPI::PauseAlert(ReqContext& c) const {
  TRY(RequireLegacyAlerting());
  const bool pause = TRY(request::Bound<dtos::PauseAlertCommand>(c)).Paused;
  const int64_t id = TRY(AlertIDParam(c));
  const auto answer = [&](std::string_view state, std::string_view message) {
    return response::JSON(http::StatusOK,
                          json::Value::Object({{"alertId", id}, {"state", state}, {"message", message}}));
  };

  constexpr std::string_view ReadingFailed = "Get Alert failed";
  const Alert alert = TRY_OR(services.Alerts.GetAlertById(c.Ctx(), id), response::For(error, ReadingFailed));
  if (alert.OrgId != c.OrgID) {
    return response::For(alerting::ErrAlertNotFound, ReadingFailed);
  }
  const bool mayEdit = TRY_OR(services.Guardians.New(c.Ctx(), alert.DashboardId, c.OrgID, c.User())->CanEdit(),
                              response::For(error, "Error while checking permissions for Alert"));
  if (!mayEdit) {
    return response::Error(http::StatusForbidden, "Access denied to this dashboard and alert");
  }

  if (const bool isPaused = alert.State == models::AlertStatePaused; isPaused == pause) {
    return pause ? answer("paused", "Alert is already paused") : answer("un-paused", "Alert is already un-paused");
  }
  TRY_OR(services.Alerts.PauseAlert(c.Ctx(), {.OrgId = c.OrgID, .AlertIds = {id}, .Paused = pause}),
         response::For(error, "Internal Server Error"));
  return pause ? answer("paused", "Alert paused") : answer("unknown", "Alert un-paused");
}

Response AlertsAPI::PauseAllAlerts(ReqContext& c) const {
  TRY(RequireLegacyAlerting());
  const bool pause = TRY(request::Bound<dtos::PauseAllAlertsCommand>(c)).Paused;
  const int64_t affected =
      TRY_OR(services.Alerts.PauseAllAlerts(c.Ctx(), pause), response::For(error, "Failed to pause alerts"));
  return response::JSON(http::StatusOK, json::Value::Object({{"state", pause ? "paused" : "pending"},
                                                             {"message", pause ? "alerts paused" : "alerts un paused"},
                                                             {"alertsAffected", affected}}));
}

}  // namespace lumeris::api
