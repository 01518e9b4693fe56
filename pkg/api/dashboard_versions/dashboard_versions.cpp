/*
 * Lists, shows, compares and restores the versions of a dashboard. A handler first finds out which
 * dashboard is meant, from the path or, for a comparison, from the body, and asks RequireSaving
 * about it before it reads a version. TRY and TRY_OR leave the handler with the failure as its
 * answer, so the order of these lines is the order of the checks. Restoring stores nothing itself:
 * it hands the old document to Saving, which makes a new version of it.
 */
#include "pkg/api/dashboard_versions/dashboard_versions.h"

#include <algorithm>
#include <limits>

#include "base/text/numbers.h"
#include "pkg/api/dashboards/saving.h"
#include "pkg/api/dtos/dashboard_version.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/components/dashdiffs/dashdiffs.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/guardian/guardian.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

/// What is shown as the message of a version.
std::string MessageOf(const dashver::DashboardVersionDTO& version) {
  // This has to come first. A version 1 that is restored from 1 would otherwise read "Restored
  // from version 1".
  if (version.RestoredFrom == version.Version) {
    return "Initial save (created by migration)";
  }
  if (version.RestoredFrom > 0) {
    return text::Format("Restored from version %d", version.RestoredFrom);
  }
  // A version without a parent shows the fixed text even if it was saved with a message of its
  // own.
  return version.ParentVersion == 0 ? "Initial save" : version.Message;
}

}  // namespace

void DashboardVersionAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  // This guards the route by action only and names no dashboard. Whether the caller may save the
  // one in question is left to RequireSaving in the handlers.
  const web::Handler mayWrite =
      accesscontrol::Middleware(services.AccessControl)(middleware::RequireSignedIn, dashboards::ActionDashboardsWrite);
  const auto addRoutes = [&](routing::RouteRegister& api) {
    // Both forms of the path share their handlers, which tell them apart by the parameter that is
    // empty. The element is a std::string because + cannot join two literals.
    for (const std::string dashboard : {"/uid/:uid", "/id/:dashboardId"}) {
      api.Get(dashboard + "/versions", mayWrite, Wrap(this, &DashboardVersionAPI::GetDashboardVersions));
      api.Get(dashboard + "/versions/:id", mayWrite, Wrap(this, &DashboardVersionAPI::GetDashboardVersion));
      api.Post(dashboard + "/restore", mayWrite, Wrap(this, &DashboardVersionAPI::RestoreDashboardVersion));
    }
    // The two dashboards to compare are named in the body, so this route stands outside the loop.
    api.Post("/calculate-diff", mayWrite, Wrap(this, &DashboardVersionAPI::CalculateDashboardDiff));
  };
  routes.Group("/api/dashboards", addRoutes, middleware::RequireSignedIn);
}

response::OrAnswer<int64_t> DashboardVersionAPI::DashboardID(const ReqContext& c) const {
  // The uid goes first and is empty on the id routes. An id is only parsed, not looked up, so one
  // that belongs to no dashboard still goes on to the guardian.
  const std::string& uid = request::Param(c, ":uid");
  if (uid.empty()) {
    return request::IDParam(c, ":dashboardId");
  }
  // The search is bound to the caller's organisation. An unknown uid answers 400 here, whereas
  // restoring, which looks the dashboard up by other means, answers 404.
  return TRY_OR(services.Dashboards.GetDashboard(c.Ctx(), {.Uid = uid, .OrgId = c.OrgID, .WithoutData = true}),
                response::For(
                    error, "failed to get dashboard by UID",
                    {{dashboards::ErrDashboardNotFound, http::StatusBadRequest, "failed to get dashboard by UID"}}))
      .Id;
}

response::OrAnswer<> DashboardVersionAPI::RequireSaving(const ReqContext& c, int64_t dashboardID) const {
  // The guardian is made anew for this caller and this dashboard. A handler that deals with two
  // dashboards has to ask twice.
  return DashboardGuardianResponse(services.Guardians.New(c.Ctx(), dashboardID, c.OrgID, c.User())->CanSave());
}

Response DashboardVersionAPI::GetDashboardVersions(ReqContext& c) const {
  const int64_t dashboardID = TRY(DashboardID(c));
  TRY(RequireSaving(c, dashboardID));
  const std::string none = text::Format("No versions found for dashboardId %d", dashboardID);
  auto versions = TRY_OR(
      services.Versions.List(
          c.Ctx(),
          {.DashboardID = dashboardID, .OrgID = c.OrgID, .Limit = c.QueryInt("limit"), .Start = c.QueryInt("start")}),
      response::For(error, "Failed to get dashboard versions",
                    {{dashver::ErrNoVersionsForDashboardID, http::StatusNotFound, none}}));
  for (dashver::DashboardVersionDTO& version : versions) {
    // Only the list gets these texts. GetDashboardVersion passes the stored message on unchanged.
    version.Message = MessageOf(version);
  }
  return response::JSON(http::StatusOK, versions);
}

Response DashboardVersionAPI::GetDashboardVersion(ReqContext& c) const {
  using Limits = std::numeric_limits<int32_t>;
  const int64_t dashboardID = TRY(DashboardID(c));
  TRY(RequireSaving(c, dashboardID));
  // Text that is no number becomes 0, and 3000000000 becomes 2147483647, so both end as a version
  // that is not found and not as a bad request. The type is given to clamp because the limits are
  // 32 bits wide and the parsed number is not.
  const int64_t number =
      std::clamp<int64_t>(text::ParseIntClamped(request::Param(c, ":id")), Limits::min(), Limits::max());
  const dashver::DashboardVersion version = TRY_OR(
      services.Versions.Get(c.Ctx(), {.DashboardID = dashboardID, .OrgID = c.OrgID, .Version = number}),
      response::For(error, text::Format("Dashboard version %d not found for dashboardId %d", number, dashboardID)));
  // The uid is copied from the path, so it stays empty when the dashboard was asked for by id.
  const dashver::DashboardVersionMeta shown{.ID = version.ID,
                                            .DashboardID = dashboardID,
                                            .DashboardUID = request::Param(c, ":uid"),
                                            .ParentVersion = version.ParentVersion,
                                            .RestoredFrom = version.RestoredFrom,
                                            .Version = version.Version,
                                            .Created = version.Created,
                                            .Message = version.Message,
                                            .Data = version.Data,
                                            .CreatedBy = GetUserLogin(c.Ctx(), services.Users, version.CreatedBy)};
  return response::JSON(http::StatusOK, shown);
}

Response DashboardVersionAPI::CalculateDashboardDiff(ReqContext& c) const {
  const auto options = TRY(request::Bound<dtos::CalculateDiffOptions>(c));
  TRY(RequireSaving(c, options.Base.DashboardId));
  // The right to save the base says nothing about the other dashboard. Without this check its
  // content would show up in the difference. For two versions of one dashboard a single check is
  // enough.
  if (options.New.DashboardId != options.Base.DashboardId) {
    TRY(RequireSaving(c, options.New.DashboardId));
  }
  constexpr std::string_view failed = "Unable to compute diff";
  // TRY_OR returns from the lambda only, so the calls below need a TRY of their own to leave the
  // handler. The base is read first, and if both versions are missing, its failure is the one
  // answered.
  const auto documentOf = [&](const dtos::CalculateDiffTarget& target) -> response::OrAnswer<simplejson::Json> {
    return TRY_OR(services.Versions.Get(c.Ctx(), {target.DashboardId, c.OrgID, target.Version}),
                  response::For(
                      error, failed,
                      {{dashver::ErrDashboardVersionNotFound, http::StatusNotFound, "Dashboard version not found"}}))
        .Data;
  };
  const simplejson::Json base = TRY(documentOf(options.Base));
  const simplejson::Json changed = TRY(documentOf(options.New));
  const dashdiffs::DiffType type = dashdiffs::ParseDiffType(options.DiffType);
  const std::string_view contentType = type == dashdiffs::DiffType::Delta ? "application/json" : "text/html";
  // The content type is set on a computed difference only, as a failure returns before SetHeader.
  // Two equal documents count as a failure: comparing a version with itself answers 500.
  return response::Respond(http::StatusOK,
                           TRY_OR(dashdiffs::CalculateDiff(type, base, changed), response::For(error, failed)))
      .SetHeader("Content-Type", contentType);
}

Response DashboardVersionAPI::RestoreDashboardVersion(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::RestoreDashboardVersionCommand>(c));
  // DashboardID would not do here, as the current version, uid and folder are needed besides the
  // id. The document itself is not, hence WithoutData.
  models::GetDashboardQuery query{.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID, .WithoutData = true};
  if (query.Uid.empty()) {
    query.Id = TRY(request::IDParam(c, ":dashboardId"));
  }
  const models::Dashboard current = TRY(GetDashboardHelper(c.Ctx(), services.Dashboards, query));
  // The id comes from the dashboard that was found, so both forms of the path are checked against
  // the same one.
  TRY(RequireSaving(c, current.Id));
  dashver::DashboardVersion version =
      TRY_OR(services.Versions.Get(c.Ctx(), {current.Id, c.OrgID, command.Version}),
             response::For(error, "Failed to get dashboard version",
                           {{dashver::ErrDashboardVersionNotFound, http::StatusNotFound, "Dashboard version not found",
                             response::Cause::Dropped}}));
  // The old document is about to be saved over the present state, so it takes the present version
  // and uid in place of whatever it held.
  version.Data.Set("version", current.Version);
  version.Data.Set("uid", current.Uid);
  // The folder is the present one: a dashboard that was moved after the old version stays where it
  // is. With versions 1 and 2, restoring 1 adds version 3 and keeps both.
  return services.Saving.PostDashboard(c, {.Dashboard = version.Data,
                                           .Message = text::Format("Restored from version %d", version.Version),
                                           .RestoredFrom = version.Version,
                                           .FolderId = current.FolderId});
}

}  // namespace lumeris::api
