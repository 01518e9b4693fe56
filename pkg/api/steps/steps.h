#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/api/response/or_answer.h"
#include "pkg/services/accesscontrol/metadata.h"

namespace lumeris::accesscontrol {
class AccessControl;
}

namespace lumeris::dashboards {
class DashboardService;
}

namespace lumeris::models {
struct Dashboard;
struct GetDashboardQuery;
class ReqContext;
}  // namespace lumeris::models

namespace lumeris::user {
class Service;
}

/// What the handlers of several areas do alike.
namespace lumeris::api {

/// The values of a query parameter as ids, without those that are no number.
std::vector<int64_t> QueryIDs(const models::ReqContext& c, std::string_view name);

/// What the caller may do with each of the resources, whose ids follow `prefix` in their scopes. Empty unless the
/// request asks for it with "accesscontrol=true". A resource on which nothing is allowed has no entry.
std::map<std::string, accesscontrol::Metadata> GetMultiAccessControlMetadata(
    const accesscontrol::AccessControl& accessControl, const models::ReqContext& c, int64_t orgID,
    std::string_view prefix, const std::set<std::string>& resourceIDs);

/// `GetMultiAccessControlMetadata` for one resource.
accesscontrol::Metadata GetAccessControlMetadata(const accesscontrol::AccessControl& accessControl,
                                                 const models::ReqContext& c, int64_t orgID, std::string_view prefix,
                                                 std::string_view resourceID);

/// Who made or changed something; "Anonymous" for an id below 1 and for a user who is gone.
std::string GetUserLogin(const Context& ctx, user::Service& users, int64_t userID);

/// A dashboard or folder; after any failure the answer is 404 "Dashboard not found".
response::OrAnswer<models::Dashboard> GetDashboardHelper(const Context& ctx, dashboards::DashboardService& dashboards,
                                                         const models::GetDashboardQuery& query);

/// Ends the request when a guardian said no, or failed.
response::OrAnswer<> DashboardGuardianResponse(const Result<bool>& answer);

}  // namespace lumeris::api
