/*
 * Small helpers for handlers: they read ids from the query string, look up the caller's
 * permissions on resources, name a user, and load or guard a dashboard. Those that return OrAnswer
 * carry a ready error answer, which a handler can pass on with TRY.
 */
#include "pkg/api/steps/steps.h"

#include "base/text/numbers.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {

std::vector<int64_t> QueryIDs(const models::ReqContext& c, std::string_view name) {
  std::vector<int64_t> ids;
  for (const std::string& value : c.QueryStrings(name)) {
    if (const auto id = text::ParseInt(value)) {
      ids.push_back(*id);
    }
  }
  return ids;
}

std::map<std::string, accesscontrol::Metadata> GetMultiAccessControlMetadata(
    const accesscontrol::AccessControl& accessControl, const models::ReqContext& c, int64_t orgID,
    std::string_view prefix, const std::set<std::string>& resourceIDs) {
  const user::PermissionSet* permissions = c.PermissionsIn(orgID);
  // The null check has to come before the dereference below.
  if (accessControl.IsDisabled() || !c.QueryBool("accesscontrol") || permissions == nullptr) {
    return {};
  }
  return accesscontrol::GetResourcesMetadata(*permissions, prefix, resourceIDs);
}

accesscontrol::Metadata GetAccessControlMetadata(const accesscontrol::AccessControl& accessControl,
                                                 const models::ReqContext& c, int64_t orgID, std::string_view prefix,
                                                 std::string_view resourceID) {
  const std::string id(resourceID);
  // Indexing adds an empty entry when the resource has none, so the caller gets empty metadata and
  // no failure.
  return GetMultiAccessControlMetadata(accessControl, c, orgID, prefix, {id})[id];
}

std::string GetUserLogin(const Context& ctx, user::Service& users, int64_t userID) {
  if (userID < 1) {
    return "Anonymous";
  }
  // A lookup that fails for another reason also ends as "Anonymous", so callers never see the
  // error.
  Result<user::User> found = users.GetByID(ctx, {.Id = userID});
  return found ? std::move(found->Login) : "Anonymous";
}

response::OrAnswer<models::Dashboard> GetDashboardHelper(const Context& ctx, dashboards::DashboardService& dashboards,
                                                         const models::GetDashboardQuery& query) {
  // A query without an identifier is answered like a dashboard that does not exist; other errors
  // take the general message.
  return TRY_OR(
      dashboards.GetDashboard(ctx, query),
      response::For(error, "Failed to get dashboard",
                    {{dashboards::ErrDashboardNotFound, http::StatusNotFound, "Dashboard not found"},
                     {dashboards::ErrDashboardIdentifierMissing, http::StatusNotFound, "Dashboard not found"}}));
}

response::OrAnswer<> DashboardGuardianResponse(const Result<bool>& answer) {
  // The error is handled before the answer is read, so a failed check is not reported as a
  // refusal.
  const bool isAllowed = TRY_OR(answer, response::For(error, "Error while checking dashboard permissions"));
  if (!isAllowed) {
    return response::Error(http::StatusForbidden, "Access denied to this dashboard");
  }
  return {};
}

}  // namespace lumeris::api
