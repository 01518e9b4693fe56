/*
 * Shows a dashboard to whoever holds its access token, and lets members configure that. A token
 * leads to an enabled configuration, this to the dashboard, and the stored queries of one panel
 * then run as an anonymous user whose permissions cover the data sources the dashboard names. The
 * viewer chooses only the panel and how dense the points are. Saving happens in one transaction
 * that locks the dashboard's row before it reads the configurations, as a dashboard may have none,
 * one or several.
 */
#include "pkg/services/publicdashboards/service.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/api/dtos/metric_request.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/publicdashboards/queries/queries.h"
#include "pkg/services/query/query.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"
#include "pkg/tsdb/legacydata/time_range.h"
#include "pkg/util/context.h"
#include "pkg/util/shortid.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::publicdashboards {
namespace {

using db::DBSession;

/// The most points that a viewer gets who doesn't ask for a coarser answer.
constexpr int64_t SafeResolution = 11000;

// A UUID without its dashes, so 32 of its 36 characters remain.
std::string GenerateAccessToken() {
  return text::ReplaceAll(crypto::NewUuid(), "-", "");
}

bool HasTemplateVariables(const models::Dashboard& dashboard) {
  return !dashboard.Data.GetPath({"templating", "list"}).Interface().Items().empty();
}

/// All configurations of a dashboard, which should have one. The first is the one that people see: enabled ones come
/// before others, and then those that were changed last, so that switching off and on again keeps the token.
Result<std::vector<PublicDashboard>> FindConfigurations(DBSession& session, int64_t orgID,
                                                        std::string_view dashboardUID) {
  std::vector<PublicDashboard> found;
  // The order by creation and uid decides between equals, because the sort below is stable.
  TRY(session.Where("org_id = ? AND dashboard_uid = ?", orgID, dashboardUID).Asc("created_at", "uid").Find(found));
  // The pair puts the switch before the time: an enabled configuration changed at 1 comes before a
  // disabled one changed at 5.
  std::ranges::stable_sort(found, std::greater(), [](const PublicDashboard& configuration) {
    return std::pair(configuration.IsEnabled, configuration.UpdatedAt);
  });
  return found;
}

// Draws up to three ids and returns the first that no row uses. It has to run in the session that
// inserts the row, so that the check and the insertion belong to one transaction.
Result<std::string> GenerateNewPublicDashboardUid(DBSession& session) {
  constexpr int Attempts = 3;
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Get<PublicDashboard>("uid = ?", uid))) {
      return uid;
    }
  }
  return ErrUidGenerationFailed;
}

/// Somebody who may do nothing but query the data sources of this dashboard.
user::SignedInUser BuildAnonymousUser(const models::Dashboard& dashboard) {
  std::vector<std::string> scopes;
  for (const std::string& uid : queries::GetUniqueDashboardDatasourceUids(dashboard.Data)) {
    scopes.push_back(datasources::Scopes.GetResourceScopeUID(uid));
  }
  // Both actions get the same scopes, one for each data source that the panels name.
  const user::PermissionSet permissions{{std::string(datasources::ActionQuery), scopes},
                                        {std::string(datasources::ActionRead), scopes}};
  // Permissions are kept by organisation, so they are filed under the one that owns the dashboard.
  return {.OrgID = dashboard.OrgId, .Permissions = {{dashboard.OrgId, permissions}}};
}

// How finely a query samples its time range.
struct Density {
  int64_t IntervalMs = 0;
  int64_t MaxDataPoints = 0;
};

// Chooses between the viewer's wish and the finest interval that is allowed for the range. If that
// is 10 s, a viewer who asks for 60 s gets both values as sent, while one who asks for 5 s, 10 s
// or nothing gets 10 s and 11000 points.
Density GetSafeIntervalAndMaxDataPoints(const PublicDashboardQueryDTO& query, const backend::TimeRange& range) {
  const intervalv2::Interval safe = intervalv2::CalculateSafeInterval(range, SafeResolution);
  if (safe.Value < SpanOf(query.IntervalMs, 1ms)) {
    return {query.IntervalMs, query.MaxDataPoints};
  }
  return {safe.Milliseconds(), SafeResolution};
}

/// Viewers must not see the executed queries. The frames are copied, since others may hold them too.
void HideQueries(backend::QueryDataResponse& answer) {
  for (auto& [refID, response] : answer.Responses) {
    if (!response.Frames) {
      continue;
    }
    for (data::FramePtr& frame : *response.Frames) {
      // A frame without metadata has nothing to clear, so it stays shared.
      if (frame && frame->Meta) {
        frame = std::make_shared<data::Frame>(*frame);
        // The copied frame still points to the old metadata, which needs a copy of its own before
        // its fields are cleared.
        frame->Meta = std::make_shared<data::FrameMeta>(*frame->Meta);
        frame->Meta->ExecutedQueryString.clear();
        frame->Meta->Custom = {};
      }
    }
  }
}

}  // namespace

Result<PublicDashboardServiceImpl::SharedDashboard> PublicDashboardServiceImpl::GetPublicDashboard(
    const Context& ctx, std::string_view accessToken) {
  // Without this check an empty token would be looked up like any other, and would match a row
  // whose token is empty.
  if (accessToken.empty()) {
    return ErrAccessTokenMissing;
  }
  std::optional<PublicDashboard> configuration = TRY(services.DB.FromSession(
      ctx, [&](DBSession& session) { return session.Get<PublicDashboard>("access_token = ?", accessToken); }));
  // A disabled configuration gives the same answer as an unknown token, so a viewer can't tell
  // that there is something to switch on.
  if (!configuration || !configuration->IsEnabled) {
    return ErrPublicDashboardNotFound;
  }
  // The organisation comes from the configuration, since a viewer brings only the token.
  models::Dashboard dashboard = TRY(GetDashboard(ctx, configuration->OrgId, configuration->DashboardUid));
  return SharedDashboard{std::move(*configuration), std::move(dashboard)};
}

Result<models::Dashboard> PublicDashboardServiceImpl::GetDashboard(const Context& ctx, int64_t orgID,
                                                                   std::string_view uid) const {
  Result<models::Dashboard> dashboard =
      services.Dashboards.GetDashboard(ctx, {.Uid = std::string(uid), .OrgId = orgID});
  // Only this error is translated, to get the 404 of this API. Others go to the caller as they
  // are.
  if (dashboard.Is(dashboards::ErrDashboardNotFound)) {
    return ErrPublicDashboardNotFound;
  }
  return dashboard;
}

Result<bool> PublicDashboardServiceImpl::PublicDashboardEnabled(const Context& ctx, int64_t orgID,
                                                                std::string_view dashboardUID) {
  return services.DB.FromSession(ctx, [&](DBSession& session) {
    // One enabled row is enough, whichever of several it is.
    return session.Where("org_id = ? AND dashboard_uid = ? AND is_enabled = ?", orgID, dashboardUID, true)
        .Exist(PublicDashboard{});
  });
}

Result<PublicDashboard> PublicDashboardServiceImpl::GetPublicDashboardConfig(const Context& ctx, int64_t orgID,
                                                                             std::string_view dashboardUID) {
  const std::vector<PublicDashboard> stored = TRY(services.DB.FromSession(
      ctx, [&](DBSession& session) { return FindConfigurations(session, orgID, dashboardUID); }));
  // The placeholder is disabled and has an empty uid. Sent back to be saved, that uid matches no
  // stored row, so the save makes the first configuration or changes the front one.
  return stored.empty() ? PublicDashboard{.DashboardUid = std::string(dashboardUID), .OrgId = orgID} : stored.front();
}

Result<PublicDashboard> PublicDashboardServiceImpl::SavePublicDashboardConfig(const Context& ctx,
                                                                              const user::SignedInUser& user,
                                                                              std::string_view dashboardUID,
                                                                              const PublicDashboard& wanted) {
  const models::Dashboard dashboard = TRY(GetDashboard(ctx, user.OrgID, dashboardUID));
  // Lives outside the lambda because the log entry is written after the transaction. Both branches
  // set it, so a value from an earlier run of the lambda can't remain.
  bool wasEnabled = false;
  const auto save = [&](DBSession& session) -> Result<PublicDashboard> {
    // Simultaneous saves follow each other, so that only the first finds no configuration.
    session.Table("dashboard").Cols("id").Where("id = ? AND uid = ?", dashboard.Id, dashboard.Uid);
    // Locks the row of the dashboard, for a configuration to lock may not exist yet. No row means
    // that the dashboard went away after it was read above.
    if (TRY(session.ForUpdate().Find<int64_t>()).empty()) {
      return ErrPublicDashboardNotFound;
    }
    const std::vector<PublicDashboard> stored = TRY(FindConfigurations(session, dashboard.OrgId, dashboard.Uid));
    const auto named = std::ranges::find(stored, wanted.Uid, &PublicDashboard::Uid);
    const bool hidesStored = !stored.empty() && !wanted.IsEnabled;
    // Variables block a first configuration, even a disabled one, and enabling without the uid of
    // a stored one. Switching off is let through, so that a dashboard which got variables later
    // can still be hidden.
    if (named == stored.end() && !hidesStored && HasTemplateVariables(dashboard)) {
      return ErrHasTemplateVariables;
    }
    PublicDashboard saved;
    if (stored.empty()) {
      saved.Uid = TRY(GenerateNewPublicDashboardUid(session));
      saved.DashboardUid = dashboard.Uid;
      saved.OrgId = dashboard.OrgId;
      saved.AccessToken = GenerateAccessToken();
      saved.CreatedBy = user.UserID;
      saved.CreatedAt = services.Clock.Now();
      wasEnabled = false;
    } else {
      // `stored` is sorted, so its front is the configuration that people see.
      saved = named != stored.end() ? *named : stored.front();
      saved.UpdatedBy = user.UserID;
      saved.UpdatedAt = services.Clock.Now();
      // Switching off affects all rows, and enabled ones sort first, so the front tells whether
      // any was on. With A enabled and B disabled, a request to disable B turns A off as well and
      // counts as a change. Enabling affects just the chosen row.
      wasEnabled = wanted.IsEnabled ? saved.IsEnabled : stored.front().IsEnabled;
    }
    saved.IsEnabled = wanted.IsEnabled;
    // A request without time settings stores an empty range and so clears an earlier one.
    saved.TimeSettings = wanted.TimeSettings.value_or(TimeSettings{});
    if (stored.empty()) {
      TRY(session.Insert(saved));
    } else {
      // Only these columns are written, which keeps the token, and with it the links that people
      // already have.
      TRY(session.ID(saved.Uid).Cols("is_enabled", "time_settings", "updated_by", "updated_at").Update(saved));
    }
    // Other rows may still be enabled. One of them would move to the front and its token would go
    // on working.
    if (!saved.IsEnabled && stored.size() > 1) {
      TRY(session.Exec("UPDATE dashboard_public SET is_enabled = ? WHERE org_id = ? AND dashboard_uid = ?", false,
                       dashboard.OrgId, dashboard.Uid));
    }
    // Reads the row again, so that the caller gets the values as the database holds them.
    return TRY(session.Get<PublicDashboard>("uid = ?", saved.Uid)).value_or(saved);
  };
  const PublicDashboard saved = TRY(services.DB.FromTransaction(ctx, save));
  // Runs after the transaction has succeeded, and only when the switch changed, so that saving a
  // new time range leaves no such entry.
  if (saved.IsEnabled != wasEnabled) {
    logger.FromContext(ctx).Info(text::Format("Public dashboard %s: dashboardUid: %s, user:%s",
                                              saved.IsEnabled ? "enabled" : "disabled", dashboard.Uid, user.Login));
  }
  return saved;
}

Result<backend::QueryDataResponse> PublicDashboardServiceImpl::GetQueryDataResponse(
    const Context& ctx, bool skipCache, const PublicDashboardQueryDTO& query, int64_t panelID,
    std::string_view accessToken) {
  // The token is checked before anything else, so a bad panel id tells nothing to somebody without
  // a valid token.
  const models::Dashboard dashboard = TRY(GetPublicDashboard(ctx, accessToken)).Dashboard;
  const dtos::MetricRequest request = TRY(GetMetricRequest(dashboard, panelID, query));
  // A panel without queries, such as one that shows text, is a success with an empty answer.
  if (request.Queries.empty()) {
    return backend::QueryDataResponse();
  }
  const log::Logger log = logger.FromContext(ctx);
  const std::vector<std::string> types = request.GetUniqueDatasourceTypes();
  Result<backend::QueryDataResponse> answer = services.Queries.QueryDataMultipleSources(
      ctx, BuildAnonymousUser(dashboard), skipCache, request, /*handleExpressions=*/true);
  if (!answer) {
    // A viewer who leaves the page cancels the request. That is no fault of a data source, so it
    // isn't logged, but the error is still returned.
    if (!util::IsCancellation(ctx, answer.Err())) {
      log.Error("Error querying datasources for public dashboard", "error", answer.Err(), "datasources", types);
    }
    return answer;
  }
  log.Info("Successfully queried datasources for public dashboard", "datasources", types);
  HideQueries(*answer);
  return answer;
}

Result<dtos::MetricRequest> PublicDashboardServiceImpl::GetMetricRequest(const models::Dashboard& dashboard,
                                                                         int64_t panelID,
                                                                         const PublicDashboardQueryDTO& query) const {
  // Zero is allowed and means that the viewer has no wish; a negative interval or count has no
  // meaning.
  if (query.IntervalMs < 0 || query.MaxDataPoints < 0) {
    return ErrBadRequest;
  }
  std::map<int64_t, std::vector<simplejson::Json>> panels = queries::GroupQueriesByPanelId(dashboard.Data);
  const auto panel = panels.find(panelID);
  if (panel == panels.end()) {
    return ErrPanelNotFound;
  }
  const simplejson::Json time = dashboard.Data.Get("time");
  // Takes the range stored in the dashboard, not the one in the configuration. Relative text such
  // as "now-6h" is resolved with the service's clock.
  const legacydata::DataTimeRange range =
      legacydata::NewDataTimeRange(time.Get("from").MustString(), time.Get("to").MustString(), services.Clock);
  const Density density = GetSafeIntervalAndMaxDataPoints(query, {range.MustGetFrom(), range.MustGetTo()});
  // Overwrites whatever density was saved with the queries. These are copies, so the dashboard
  // doesn't change.
  for (simplejson::Json& each : panel->second) {
    each.Set("intervalMs", density.IntervalMs);
    each.Set("maxDataPoints", density.MaxDataPoints);
  }
  // The ends are sent as epoch milliseconds in text. They come from the same range as the density,
  // so the interval fits the span that is queried.
  return dtos::MetricRequest{.From = text::FormatInt(range.GetFromAsMsEpoch()),
                             .To = text::FormatInt(range.GetToAsMsEpoch()),
                             .Queries = std::move(panel->second)};
}

}  // namespace lumeris::publicdashboards
