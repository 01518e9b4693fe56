#include "pkg/api/preferences/preferences.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/preference/preference.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using preference::PatchPreferenceCommand;
using preference::SavePreferenceCommand;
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

response::OrAnswer<> CheckTheme(const std::optional<std::string>& theme) {
  if (!theme || theme->empty() || theme == "light" || theme == "dark") {
    return {};
  }
  return response::Error(http::StatusBadRequest, "Invalid theme");
}

/// The command in the request, for the organisation's own row.
template <class Command>
response::OrAnswer<Command> BoundForOrg(ReqContext& c) {
  auto command = TRY(request::Bound<Command>(c));
  command.OrgID = c.OrgID;
  return command;
}

/// `BoundForOrg` for the caller's row. API keys and anonymous visitors have none: user 0's is the organisation's own.
template <class Command>
response::OrAnswer<Command> BoundForUser(ReqContext& c) {
  auto command = TRY(BoundForOrg<Command>(c));
  if (c.UserID <= 0) {
    return response::Error(http::StatusForbidden, "Permission denied");
  }
  command.UserID = c.UserID;
  return command;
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
    // The dashboard may have been deleted since.
    if (auto home = services.Dashboards.GetDashboard(ctx, {.Id = stored.HomeDashboardID, .OrgId = owner.OrgID})) {
      prefs.HomeDashboardUID = std::move(home->Uid);
    }
  }
  return response::JSON(http::StatusOK, prefs);
}

Response PreferencesAPI::UpdateUserPreferences(ReqContext& c) const {
  return UpdatePreferencesFor(c.Ctx(), TRY(BoundForUser<SavePreferenceCommand>(c)));
}

Response PreferencesAPI::UpdateOrgPreferences(ReqContext& c) const {
  return UpdatePreferencesFor(c.Ctx(), TRY(BoundForOrg<SavePreferenceCommand>(c)));
}

Response PreferencesAPI::UpdatePreferencesFor(const Context& ctx, SavePreferenceCommand command) const {
  return Change(ctx, std::move(command), &preference::Service::Save);
}

Response PreferencesAPI::PatchUserPreferences(ReqContext& c) const {
  return Change(c.Ctx(), TRY(BoundForUser<PatchPreferenceCommand>(c)), &preference::Service::Patch);
}

Response PreferencesAPI::PatchOrgPreferences(ReqContext& c) const {
  return Change(c.Ctx(), TRY(BoundForOrg<PatchPreferenceCommand>(c)), &preference::Service::Patch);
}

template <class Command>
Response PreferencesAPI::Change(const Context& ctx, Command command, Write<Command> write) const {
  TRY(CheckTheme(command.Theme));
  TRY(FindHomeDashboard(ctx, command));
  TRY_OR((services.Preferences.*write)(ctx, command), response::For(error, "Failed to save preferences"));
  return response::Success("Preferences updated");
}

Response PreferencesAPI::SetHomeDashboard(ReqContext& c) const {
  auto command = TRY(BoundForUser<PatchPreferenceCommand>(c));
  TRY(FindHomeDashboard(c.Ctx(), command));
  command.HomeDashboardID = command.HomeDashboardID.value_or(0);
  TRY_OR(services.Preferences.Patch(c.Ctx(), command), response::For(error, "Failed to set home dashboard"));
  return response::Success("Home dashboard set");
}

template <class Command>
response::OrAnswer<> PreferencesAPI::FindHomeDashboard(const Context& ctx, Command& command) const {
  if (const auto& uid = command.HomeDashboardUID) {
    command.HomeDashboardID =
        uid->empty() ? 0 : TRY(GetDashboardHelper(ctx, services.Dashboards, {.Uid = *uid, .OrgId = command.OrgID})).Id;
  }
  return {};
}

}  // namespace lumeris::api
