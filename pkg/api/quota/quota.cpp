/*
 * Serves the HTTP routes that show and change the quotas of organisations and users.
 * RegisterRoutes puts a guard in front of every handler, so a handler runs once the caller has
 * been let through. From there a request passes the enabled check, takes its ids and target from
 * the path or the caller's context, and ends in a store call whose result becomes the answer. TRY
 * and TRY_OR leave the handler early with the answer for the step that failed.
 */
#include "pkg/api/quota/quota.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/models/quotas.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/accesscontrol.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

constexpr std::string_view ReadingFailed = "Failed to get org quotas";
constexpr std::string_view UpdateFailed = "Failed to update org quotas";
constexpr std::string_view Updated = "Organization quota updated";

/// The target of the route, which the store makes part of its SQL.
response::OrAnswer<std::string> TargetAmong(const setting::QuotaMap& known, const ReqContext& c) {
  const std::string& target = request::Param(c, ":target");
  // A name has to be a key of the map handed in, and organisations and users have different maps:
  // "user" is refused for an organisation, "dashboard" for a user.
  if (!known.contains(target)) {
    return response::Error(http::StatusNotFound, "Invalid quota target");
  }
  return target;
}

}  // namespace

void QuotaAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const AuthorizeInOrgMiddleware authorizeInOrg(services.AccessControl, services.AccessService, services.Users);

  routes.Get("/api/user/quotas", middleware::RequireSignedInNoAnonymous, Wrap(this, &QuotaAPI::GetSignedInUserQuotas));

  const auto addForOrgs = [&](routing::RouteRegister& api) {
    api.Get("/org/quotas", authorize(middleware::RequireSignedIn, ActionOrgsQuotasRead),
            Wrap(this, &QuotaAPI::GetCurrentOrgQuotas));
    // The permission is checked in the organisation named by the path, not the caller's current
    // one, so an Admin of another organisation gets 403 here.
    api.Get("/orgs/:orgId/quotas", authorizeInOrg(RequireServerAdmin, UseOrgFromContextParams, ActionOrgsQuotasRead),
            Wrap(this, &QuotaAPI::GetOrgQuotas));
    api.Put("/orgs/:orgId/quotas/:target",
            authorizeInOrg(RequireServerAdmin, UseOrgFromContextParams, ActionOrgsQuotasWrite),
            Wrap(this, &QuotaAPI::UpdateOrgQuota));
  };
  routes.Group("/api", addForOrgs, middleware::RequireSignedIn);

  // The handlers read this parameter by the name ":id", so renaming it here means changing
  // GetUserQuotas and UpdateUserQuota too.
  routes.Group("/api/admin/users/:id/quotas", [&](routing::RouteRegister& quotas) {
    quotas.Get("", authorize(RequireServerAdmin, {ActionUsersQuotasRead, user::ByURLParamScope}),
               Wrap(this, &QuotaAPI::GetUserQuotas));
    quotas.Put("/:target", authorize(RequireServerAdmin, {ActionUsersQuotasWrite, user::ByURLParamScope}),
               Wrap(this, &QuotaAPI::UpdateUserQuota));
  });
}

// An empty result lets the handler go on; otherwise its TRY returns the 404 at once.
response::OrAnswer<> QuotaAPI::RequireQuotas() const {
  if (!services.Cfg.Quota.Enabled) {
    return response::Error(http::StatusNotFound, "Quotas not enabled");
  }
  return {};
}

Response QuotaAPI::GetCurrentOrgQuotas(ReqContext& c) const {
  return QuotasOfOrg(c.Ctx(), c.OrgID);
}

Response QuotaAPI::GetOrgQuotas(ReqContext& c) const {
  // The id is parsed as an argument, before QuotasOfOrg runs its enabled check, so a malformed id
  // is answered first.
  return QuotasOfOrg(c.Ctx(), TRY(request::IDParam(c, ":orgId")));
}

Response QuotaAPI::QuotasOfOrg(const Context& ctx, int64_t orgID) const {
  TRY(RequireQuotas());
  return response::JSON(
      http::StatusOK, TRY_OR(services.Store.GetOrgQuotas(ctx, {.OrgId = orgID}), response::For(error, ReadingFailed)));
}

Response QuotaAPI::UpdateOrgQuota(ReqContext& c) const {
  // The body is bound first and the path's values are written over it afterwards. A body with
  // "target":"api_key" sent to /orgs/1/quotas/dashboard therefore changes dashboard, and the path,
  // which the guard has checked, decides the organisation.
  auto command = TRY(request::Bound<models::UpdateOrgQuotaCmd>(c));
  TRY(RequireQuotas());
  command.OrgId = TRY(request::IDParam(c, ":orgId"));
  command.Target = TRY(TargetAmong(services.Cfg.Quota.Org.ToMap(), c));
  TRY_OR(services.Store.UpdateOrgQuota(c.Ctx(), command),
         response::For(error, UpdateFailed, {{models::ErrOrganizationNotFound, 404, "Organization not found"}}));
  return response::Success(Updated);
}

Response QuotaAPI::GetSignedInUserQuotas(ReqContext& c) const {
  TRY(RequireQuotas());
  return QuotasOfUser(c.Ctx(), c.UserID);
}

Response QuotaAPI::GetUserQuotas(ReqContext& c) const {
  TRY(RequireQuotas());
  return QuotasOfUser(c.Ctx(), TRY(request::IDParam(c, ":id")));
}

// Unlike QuotasOfOrg, this does not check that quotas are enabled; callers run RequireQuotas
// first.
Response QuotaAPI::QuotasOfUser(const Context& ctx, int64_t userID) const {
  return response::JSON(http::StatusOK, TRY_OR(services.Store.GetUserQuotas(ctx, {.UserId = userID}),
                                               response::For(error, ReadingFailed)));
}

Response QuotaAPI::UpdateUserQuota(ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateUserQuotaCmd>(c));
  TRY(RequireQuotas());
  command.UserId = TRY(request::IDParam(c, ":id"));
  command.Target = TRY(TargetAmong(services.Cfg.Quota.User.ToMap(), c));
  TRY_OR(services.Store.UpdateUserQuota(c.Ctx(), command),
         response::For(error, UpdateFailed, {{user::ErrUserNotFound, 404, "User not found"}}));
  return response::Success(Updated);
}

}  // namespace lumeris::api
