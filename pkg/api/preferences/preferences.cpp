#include "pkg/api/preferences/preferences.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/preference/preference.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

struct Prefs {
  std::string Theme;
  int64_t HomeDashboardID = 0;
  std::string HomeDashboardUID;
  std::string Timezone;
  std::string WeekStart;
  std::string Locale;
  preference::NavbarPreference Navbar;
  preference::QueryHistoryPreference QueryHistory;
};
DESCRIBE(Prefs, FIELD(Theme, .json = "theme"), FIELD(HomeDashboardID, .json = "homeDashboardId"),
         FIELD(HomeDashboardUID, .json = "homeDashboardUID,omitempty"), FIELD(Timezone, .json = "timezone"),
         FIELD(WeekStart, .json = "weekStart"), FIELD(Locale, .json = "locale"), FIELD(Navbar, .json = "navbar"),
         FIELD(QueryHistory, .json = "queryHistory"));

response::OrAnswer<> CheckTheme(std::string_view theme) {
  if (theme.empty() || theme == "light" || theme == "dark") {
    return {};
  }
  return response::Error(http::StatusBadRequest, "Invalid theme");
}

/// The row of user 0 is the organisation's own, so API keys and anonymous visitors must not write as users.
response::OrAnswer<> RequireUser(const ReqContext& c) {
  if (c.UserID > 0) {
    return {};
  }
  return response::Error(http::StatusForbidden, "Permission denied");
}

}  // namespace

void PreferencesAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto mayRead = authorize(middleware::RequireOrgAdmin, accesscontrol::ActionOrgsPreferencesRead);
  const auto mayWrite = authorize(middleware::RequireOrgAdmin, accesscontrol::ActionOrgsPreferencesWrite);

  const auto addOwn = [&](routing::RouteRegister& own) {
    own.Get("/preferences", Wrap(this, &PreferencesAPI::GetUserPreferences));
    own.Put("/preferences", Wrap(this, &PreferencesAPI::UpdateUserPreferences));
    own.Patch("/preferences", Wrap(this, &PreferencesAPI::PatchUserPreferences));
  };
  routes.Group("/api/user", addOwn, middleware::RequireSignedInNoAnonymous);

  const auto addOthers = [&](routing::RouteRegister& api) {
    api.Get("/org/preferences", mayRead, Wrap(this, &PreferencesAPI::GetOrgPreferences));
    api.Put("/org/preferences", mayWrite, Wrap(this, &PreferencesAPI::UpdateOrgPreferences));
    api.Patch("/org/preferences", mayWrite, Wrap(this, &PreferencesAPI::PatchOrgPreferences));
    api.Post("/preferences/set-home-dash", Wrap(this, &PreferencesAPI::SetHomeDashboard));
  };
  routes.Group("/api", addOthers, middleware::RequireSignedIn);
}

Response PreferencesAPI::GetUserPreferences(ReqContext& c) const {
  return GetPreferencesFor(c.Ctx(), {.OrgID = c.OrgID, .UserID = c.UserID});
}

Response PreferencesAPI::GetOrgPreferences(ReqContext& c) const {
  return GetPreferencesFor(c.Ctx(), {.OrgID = c.OrgID});
}

Response PreferencesAPI::GetPreferencesFor(const Context& ctx, const preference::GetPreferenceQuery& owner) const {
  const preference::Preference stored =
      TRY_OR(services.Preferences.Get(ctx, owner), response::For(error, "Failed to get preferences"));
  Prefs prefs{.Theme = stored.Theme,
              .HomeDashboardID = stored.HomeDashboardID,
              .Timezone = stored.Timezone,
              .WeekStart = stored.WeekStart};
  if (stored.JSONData) {
    prefs.Locale = stored.JSONData->Locale;
    prefs.Navbar = stored.JSONData->Navbar;
    prefs.QueryHistory = stored.JSONData->QueryHistory;
  }
  if (stored.HomeDashboardID != 0) {
    // It may have been deleted since.
    if (auto home = services.Dashboards.GetDashboard(ctx, {.Id = stored.HomeDashboardID, .OrgId = owner.OrgID})) {
      prefs.HomeDashboardUID = std::move(home->Uid);
    }
  }
  return response::JSON(http::StatusOK, prefs);
}

Response PreferencesAPI::UpdateUserPreferences(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::SavePreferenceCommand>(c));
  TRY(RequireUser(c));
  command.OrgID = c.OrgID;
  command.UserID = c.UserID;
  return UpdatePreferencesFor(c.Ctx(), std::move(command));
}

Response PreferencesAPI::UpdateOrgPreferences(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::SavePreferenceCommand>(c));
  command.OrgID = c.OrgID;
  return UpdatePreferencesFor(c.Ctx(), std::move(command));
}

Response PreferencesAPI::UpdatePreferencesFor(const Context& ctx, preference::SavePreferenceCommand command) const {
  TRY(CheckTheme(command.Theme));
  if (command.HomeDashboardUID) {
    command.HomeDashboardID = TRY(DashboardID(ctx, command.OrgID, *command.HomeDashboardUID));
  }
  TRY_OR(services.Preferences.Save(ctx, command), response::For(error, "Failed to save preferences"));
  return response::Success("Preferences updated");
}

Response PreferencesAPI::PatchUserPreferences(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::PatchPreferenceCommand>(c));
  TRY(RequireUser(c));
  command.OrgID = c.OrgID;
  command.UserID = c.UserID;
  return PatchPreferencesFor(c.Ctx(), std::move(command));
}

Response PreferencesAPI::PatchOrgPreferences(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::PatchPreferenceCommand>(c));
  command.OrgID = c.OrgID;
  return PatchPreferencesFor(c.Ctx(), std::move(command));
}

Response PreferencesAPI::PatchPreferencesFor(const Context& ctx, preference::PatchPreferenceCommand command) const {
  TRY(CheckTheme(command.Theme.value_or("")));
  if (command.HomeDashboardUID) {
    command.HomeDashboardID = TRY(DashboardID(ctx, command.OrgID, *command.HomeDashboardUID));
  }
  TRY_OR(services.Preferences.Patch(ctx, command), response::For(error, "Failed to save preferences"));
  return response::Success("Preferences updated");
}

Response PreferencesAPI::SetHomeDashboard(ReqContext& c) const {
  auto command = TRY(request::Bound<preference::PatchPreferenceCommand>(c));
  TRY(RequireUser(c));
  command.OrgID = c.OrgID;
  command.UserID = c.UserID;
  if (command.HomeDashboardUID) {
    command.HomeDashboardID = TRY(DashboardID(c.Ctx(), c.OrgID, *command.HomeDashboardUID));
  }
  command.HomeDashboardID = command.HomeDashboardID.value_or(0);
  TRY_OR(services.Preferences.Patch(c.Ctx(), command), response::For(error, "Failed to set home dashboard"));
  return response::Success("Home dashboard set");
}

response::OrAnswer<int64_t> PreferencesAPI::DashboardID(const Context& ctx, int64_t orgID,
                                                        const std::string& uid) const {
  if (uid.empty()) {
    return 0;
  }
  const models::Dashboard found = TRY_OR(services.Dashboards.GetDashboard(ctx, {.Uid = uid, .OrgId = orgID}),
                                         response::Error(http::StatusNotFound, "Dashboard not found", error));
  return found.Id;
}

}  // namespace lumeris::api
