/*
 * Serves the settings and the statistics of the installation as JSON. The routes check that the
 * caller may perform the action at all; the handler of the settings then asks again with scopes,
 * and leaves out what the caller may not read. A caller can therefore pass the route and still get
 * an empty object.
 */
#include "pkg/api/admin/admin.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/models/stats.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/provider.h"

namespace lumeris::api {
namespace {

using accesscontrol::AccessControl;

/// The settings that the caller may read: all, whole sections or single keys.
Result<setting::SettingsBag> GetAuthorizedSettings(AccessControl& access, const models::ReqContext& c,
                                                   setting::SettingsBag all) {
  const auto mayRead = [&](std::initializer_list<std::string_view> scope) {
    return access.Evaluate(c.Ctx(), c.User(), {accesscontrol::ActionSettingsRead, accesscontrol::Scope(scope)});
  };
  // With access control disabled, the guard on the route has already decided, so nothing is
  // filtered. TRY passes on a failed evaluation as an error, so that it is not mistaken for a
  // refusal.
  if (access.IsDisabled() || TRY(mayRead({"settings", "*"}))) {
    return all;
  }
  setting::SettingsBag authorized;
  for (auto& [section, values] : all) {
    // One check covers a whole section: a caller with settings:server:* gets all of server, and
    // its keys are not looked at one by one. The values can be moved, as the bag was passed by
    // value.
    if (TRY(mayRead({"settings", section, "*"}))) {
      authorized[section] = std::move(values);
      continue;
    }
    for (const auto& [key, value] : values) {
      if (TRY(mayRead({"settings", section, key}))) {
        // The section is created with its first readable key, so one without such a key is absent
        // from the answer, not empty.
        authorized[section][key] = value;
      }
    }
  }
  return authorized;
}

}  // namespace

void AdminAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // Only the action is named here, without a scope, so a permission for a single key is enough to
  // reach the handler.
  routes.Get("/api/admin/settings", authorize(RequireServerAdmin, accesscontrol::ActionSettingsRead),
             Wrap(this, &AdminAPI::AdminGetSettings));
  routes.Get("/api/admin/stats", authorize(RequireServerAdmin, accesscontrol::ActionServerStatsRead),
             Wrap(this, &AdminAPI::AdminGetStats));
}

response::Response AdminAPI::AdminGetSettings(models::ReqContext& c) const {
  // Only an evaluation that fails gives 403 here. A caller who may read none of the settings gets
  // 200 and {}.
  return response::JSON(http::StatusOK,
                        TRY_OR(GetAuthorizedSettings(services.AccessControl, c, services.Settings.Current()),
                               response::Error(http::StatusForbidden, "Failed to authorize settings", error)));
}

response::Response AdminAPI::AdminGetStats(models::ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY_OR(services.Store.GetAdminStats(c.Ctx()),
                                               response::For(error, "Failed to get admin stats from database")));
}

}  // namespace lumeris::api
