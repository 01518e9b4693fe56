/*
 * Collects the alerts defined in a dashboard's panels and checks each on the way. ExtractAlerts
 * copies the dashboard JSON and sends a Walk through its rows or panels; for each enabled alert
 * the Walk writes the query and the data source id into the conditions, builds a rule from the
 * result and keeps the alert. ValidateAlerts and GetAlerts take the same path and differ in
 * whether the dashboard counts as stored, and in whether the alerts are returned. The first error
 * ends the walk, and the alerts found until then are dropped.
 */
#include "pkg/services/alerting/engineimpl/extractor.h"

#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/engineimpl/rule_model.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/permissions/permissions.h"

namespace lumeris::alerting {
namespace {

using datasources::DataSource;
using models::Alert;
using simplejson::Json;

/// The first query of the panel that has the reference id.
std::optional<Json> FindPanelQueryByRefID(const Json& panel, std::string_view refID) {
  for (const Json& query : panel.Get("targets").MustArray()) {
    if (query.Get("refId").MustString() == refID) {
      return query;
    }
  }
  return {};
}

/// One walk over the panels of a dashboard. It completes the alerts where they stand, so it needs a copy of its own.
class Walk {
 public:
  /// Unless the dashboard is stored, it need not have an id yet.
  Walk(const Context& ctx, const DashAlertExtractorService::Services& services, const DashAlertInfo& info,
       bool isStored)
      : ctx(ctx), services(services), info(info), isStored(isStored) {}

  Result<> VisitPanels(const Json& holder) {
    for (const Json& panel : holder.Get("panels").MustArray()) {
      // A collapsed panel is treated purely as a holder of further panels, to any depth; an alert
      // set on it directly is not read.
      TRY(panel.Get("collapsed").MustBool() ? VisitPanels(panel) : VisitPanel(panel));
    }
    return {};
  }

  std::vector<Alert> Found;

 private:
  Result<> VisitPanel(const Json& panel);
  Result<> CompleteCondition(const Json& panel, int64_t panelID, const Json& condition) const;
  Result<DataSource> LookupQueryDataSource(const Json& panel, int64_t panelID, const Json& query) const;
  Result<> CheckMayQuery(const DataSource& dataSource) const;
  void WarnOfMissingChannels(const Rule& rule);

  // These references are not owned, so a Walk must not outlive the call whose arguments it was
  // made from.
  const Context& ctx;
  const DashAlertExtractorService::Services& services;
  const DashAlertInfo& info;
  const bool isStored;
  std::optional<Result<std::set<int64_t>>> channels;  ///< Asked for when the first alert names one by its id.
};

Result<> Walk::VisitPanel(const Json& panel) {
  const std::optional<Json> settings = panel.CheckGet("alert");
  if (!settings) {
    return {};
  }
  // The id is needed only once a panel has an alert, but it is read before the enabled flag, so
  // even a disabled alert fails on a panel without a numeric id.
  const int64_t panelID =
      TRY_OR(panel.Get("id").Int64(), errors::Of(ValidationError{"A numeric panel id property is missing"}));
  // A missing flag counts as enabled; only a flag that is present can switch the alert off.
  if (const std::optional<Json> enabled = settings->CheckGet("enabled"); enabled && !enabled->MustBool()) {
    return {};
  }
  const auto invalid = [&](std::string_view reason) {
    return errors::Of(ValidationError{.Reason = std::string(reason), .DashboardID = info.Dash.Id, .PanelID = panelID});
  };

  Alert alert{.Id = settings->Get("id").MustInt64(),
              .OrgId = info.OrgID,
              .DashboardId = info.Dash.Id,
              .PanelId = panelID,
              .Name = settings->Get("name").MustString(),
              .Message = settings->Get("message").MustString(),
              .Handler = settings->Get("handler").MustInt64()};
  alert.Frequency =
      TRY_OR(GetTimeDurationStringToSeconds(settings->Get("frequency").MustString()), invalid(error.Text()));
  // Takes just the reason out of the ValidationError that GetForValue reports, so that the new
  // error can add the dashboard and the panel to it.
  alert.For = TRY_OR(GetForValue(settings->Get("for").MustString()), invalid(error.As<ValidationError>()->Reason));
  for (const Json& condition : settings->Get("conditions").MustArray()) {
    TRY(CompleteCondition(panel, panelID, condition));
  }
  alert.Settings = *settings;
  // Building the rule doubles as a check of the settings, and a failure here rejects the alert. It
  // has to come after the conditions are completed and the settings assigned, because the alert is
  // what the rule is made from.
  const Rule rule = TRY(NewRuleFromDBAlert(alert, services.Conditions));
  if (isStored && !rule.NotificationIDs.empty()) {
    WarnOfMissingChannels(rule);
  }
  // The numeric check above lets a panel id of 0 through; for an unstored dashboard it is refused
  // here.
  const bool isValid = isStored ? alert.ValidToSave() : alert.OrgId != 0 && alert.PanelId != 0;
  if (!isValid) {
    return errors::Of(
        ValidationError{text::Format("Panel id is not correct, alertName=%s, panelId=%d", alert.Name, alert.PanelId)});
  }
  Found.push_back(std::move(alert));
  return {};
}

/// Adds the panel's query and its data source, so that the alert can be evaluated without its dashboard.
Result<> Walk::CompleteCondition(const Json& panel, int64_t panelID, const Json& condition) const {
  // This is a handle into the walk's copy, not a separate value: the Set calls below have to show
  // up in the alert's settings, although nothing is written back to the condition.
  Json queried = condition.Get("query");
  // Only the first parameter matters here: with params "A", "5m", "now", the panel's target with
  // refId "A" is looked up.
  const std::string refID =
      TRY_OR(queried.Get("params").GetIndex(0).String(),
             errors::Of(ValidationError{
                 .Reason = "A condition names no query", .DashboardID = info.Dash.Id, .PanelID = panelID}));
  std::optional<Json> query = FindPanelQueryByRefID(panel, refID);
  if (!query) {
    const bool* isUnifiedOn = ctx.Value(UnifiedAlertingEnabledKey);
    return errors::Of(ValidationError{text::Format(
        "Alert on PanelId: %d refers to query(%s) that cannot be found%s", panelID, refID,
        isUnifiedOn != nullptr && *isUnifiedOn ? ". Legacy alerting queries are not able to be removed at this time in "
                                                 "order to preserve the ability to rollback to previous versions of "
                                                 "Lumeris"
                                               : "")});
  }
  const DataSource dataSource = TRY(LookupQueryDataSource(panel, panelID, *query));
  // Being able to find the data source is not enough: the user who is given in the info must also
  // be allowed to query it.
  TRY(CheckMayQuery(dataSource));
  queried.Set("datasourceId", dataSource.Id);
  // The panel's interval replaces the query's own. If the panel has none, or one that is not a
  // string, the query is left as it is.
  if (const Result<std::string> interval = panel.Get("interval").String()) {
    query->Set("interval", *interval);
  }
  queried.Set("model", *query);
  return {};
}

Result<DataSource> Walk::LookupQueryDataSource(const Json& panel, int64_t panelID, const Json& query) const {
  // The query's own data source goes before the panel's. Either may be a plain name or an object
  // with a uid, so at most one of the two strings below is filled, and joining them in the error
  // text yields the one in use.
  const Json named = query.CheckGet("datasource").value_or(panel.Get("datasource"));
  const std::string name = named.MustString();
  const std::string uid = named.Get("uid").MustString();
  const bool isDefault = name.empty() && uid.empty();
  // Only a data source that is not found becomes a validation error; other failures are passed on
  // unchanged, so that callers can tell them from a mistake in the dashboard.
  const auto failure = [&](const Error& error) {
    return error.Is(datasources::DataSourceNotFoundError)
               ? errors::Of(
                     ValidationError{text::Format("Alert on PanelId: %d refers to data source(%s) that cannot be found",
                                                  panelID, isDefault ? "default" : text::Concat(name, uid))})
               : error;
  };
  return TRY_OR(isDefault ? services.DataSources.GetDefaultDataSource(ctx, info.OrgID)
                          : services.DataSources.GetDataSource(ctx, {.Uid = uid, .Name = name, .OrgId = info.OrgID}),
                failure(error));
}

// Filters a list that holds just this data source, so an empty result means that access is denied.
// Where no filter is implemented, the query is allowed.
Result<> Walk::CheckMayQuery(const DataSource& dataSource) const {
  const Result<std::vector<DataSource>> allowed =
      services.DataSourcePermissions.FilterDatasourcesBasedOnQueryPermissions(ctx, info.User, {dataSource});
  if (!allowed) {
    return allowed.Err().Is(datasources::permissions::FilterNotImplementedError) ? Result<>() : allowed.Err();
  }
  return allowed->empty() ? Result<>(datasources::DataSourceAccessDeniedError) : Result<>();
}

void Walk::WarnOfMissingChannels(const Rule& rule) {
  static const log::Logger logger = log::New("alerting.extractor");
  // A failed read is kept as well, so it is logged once in a walk and not repeated for each alert.
  // The check below then stays silent, since without the list no channel can be called missing.
  if (!channels) {
    channels = services.Channels.GetAlertNotificationIDs(ctx, info.OrgID);
    if (!*channels) {
      logger.Error("Failed to read the notification channels", "error", channels->Err());
    }
  }
  for (const int64_t id : rule.NotificationIDs) {
    if (*channels && !(*channels)->contains(id)) {
      logger.Warn("Unable to translate notification id to uid", "dashboardId", rule.DashboardID, "alert", rule.Name,
                  "panelId", rule.PanelID, "notificationId", id);
    }
  }
}

// Takes the walk by value because it is used up: its alerts are moved out at the end.
Result<std::vector<Alert>> ExtractAlerts(Walk walk, const Json& data) {
  // Completing the conditions writes into the JSON, and the caller's dashboard must stay as it
  // was.
  const Json copy = data.DeepCopy();
  const std::vector<Json> rows = copy.Get("rows").MustArray();
  for (const Json& row : rows) {
    TRY(walk.VisitPanels(row));
  }
  // Panels at the top level are visited only if there are no rows; a dashboard with both yields
  // just the alerts in its rows.
  if (rows.empty()) {
    TRY(walk.VisitPanels(copy));
  }
  log::New("alerting.extractor").Debug("Extracted alerts from dashboard", "alertCount", walk.Found.size());
  return std::move(walk.Found);
}

}  // namespace

// Runs the full extraction for its errors alone and drops the alerts. As the dashboard counts as
// unstored, missing notification channels are not looked for.
Result<> DashAlertExtractorService::ValidateAlerts(const Context& ctx, const DashAlertInfo& info) {
  TRY(ExtractAlerts(Walk(ctx, services, info, /*isStored=*/false), info.Dash.Data));
  return {};
}

Result<std::vector<Alert>> DashAlertExtractorService::GetAlerts(const Context& ctx, const DashAlertInfo& info) {
  return ExtractAlerts(Walk(ctx, services, info, /*isStored=*/true), info.Dash.Data);
}

}  // namespace lumeris::alerting
