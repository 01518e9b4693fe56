/*
 * Answers dashboard and folder searches over HTTP. `Search` turns the query string into a
 * `search::Query`, rejects what it cannot combine and passes the rest to the search service. On
 * request, `SearchHitsWithMetadata` then adds to each hit what the caller may do with it.
 */
#include "pkg/api/search/search.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/search/search.h"

namespace lumeris::api {
namespace {

using accesscontrol::Metadata;
using models::ReqContext;
using response::Response;

// The error message in `Search` spells this number out, so change both together.
constexpr int64_t MaxLimit = 5000;

// Puts `accessControl` beside the hit's own fields in the JSON.
struct HitWithMeta : models::Hit {
  Metadata AccessControl;
};
DESCRIBE(HitWithMeta, EMBEDDED(models::Hit), FIELD(AccessControl, .json = "accessControl,omitempty"));

}  // namespace

// The handlers hold `this`, so the object must outlive the server. `RequireSignedIn` belongs to
// the group and runs before both.
void SearchAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const auto addRoutes = [&](routing::RouteRegister& search) {
    search.Get("/sorting", routing::Wrap(this, &SearchAPI::ListSortOptions));
    search.Get("/", routing::Wrap(this, &SearchAPI::Search));
  };
  routes.Group("/api/search", addRoutes, middleware::RequireSignedIn);
}

Response SearchAPI::Search(ReqContext& c) const {
  // Flags match exactly: "True" is not starred, and "edit" means `View`.
  search::Query query{
      .Title = c.Query("query"),
      .Tags = c.QueryStrings("tag"),
      .SignedInUser = &c.User(),
      .Limit = c.QueryInt64("limit"),
      .Page = c.QueryInt64("page"),
      .IsStarred = c.Query("starred") == "true",
      .Type = c.Query("type"),
      .DashboardUIDs = c.QueryStrings("dashboardUIDs"),
      .DashboardIds = QueryIDs(c, "dashboardIds"),
      .FolderIds = QueryIDs(c, "folderIds"),
      .Permission = c.Query("permission") == "Edit" ? models::PermissionType::Edit : models::PermissionType::View,
      .Sort = c.Query("sort")};
  // Only the upper end is checked: 5000 passes and 5001 gets 422, while zero and negative values
  // go on to the service.
  if (query.Limit > MaxLimit) {
    return response::Error(http::StatusUnprocessableEntity,
                           "Limit is above maximum allowed (5000), use page parameter to access hits beyond limit");
  }
  // The singular parameter counts only without the plural one. This has to come before the next
  // check, so that it also conflicts with ids.
  if (query.DashboardUIDs.empty()) {
    query.DashboardUIDs = c.QueryStrings("dashboardUID");
  }
  if (!query.DashboardIds.empty() && !query.DashboardUIDs.empty()) {
    return response::Error(http::StatusBadRequest, "search supports UIDs or IDs, not both");
  }
  models::HitList hits = TRY_OR(services.Search.SearchHandler(c.Ctx(), query), response::For(error, "Search failed"));
  c.TimeRequest(services.Metrics.ApiDashboardSearch);
  return c.QueryBool("accesscontrol") ? SearchHitsWithMetadata(c, std::move(hits))
                                      : response::JSON(http::StatusOK, hits);
}

// Collects the uids first, so that there are two metadata lookups however many hits there are. The
// sets drop repeats: two dashboards in one folder ask for that folder once.
Response SearchAPI::SearchHitsWithMetadata(const ReqContext& c, models::HitList hits) const {
  std::set<std::string> folders;
  std::set<std::string> dashboards;
  for (const models::Hit& hit : hits) {
    if (hit.Type == models::HitTypeFolder) {
      folders.insert(hit.UID);
    } else {
      dashboards.insert(hit.UID);
      folders.insert(hit.FolderUID);
    }
  }
  const auto metadata = [&](std::string_view prefix, const std::set<std::string>& uids) {
    return GetMultiAccessControlMetadata(services.AccessControl, c, c.OrgID, prefix, uids);
  };
  auto onFolders = metadata(dashboards::ScopeFoldersPrefix, folders);
  auto onDashboards = metadata(dashboards::ScopeDashboardsPrefix, dashboards);

  std::vector<HitWithMeta> answers;
  for (models::Hit& hit : hits) {
    Metadata allowed =
        hit.Type == models::HitTypeFolder
            ? onFolders[hit.UID]
            // What may be done with all dashboards in a folder may be done with this one.
            : accesscontrol::MergeMeta("dashboards", std::move(onDashboards[hit.UID]), onFolders[hit.FolderUID]);
    // The hit is moved only now, since its uids were needed as keys above. Folder metadata is
    // copied instead, because later hits may share the folder.
    answers.push_back({std::move(hit), std::move(allowed)});
  }
  return response::JSON(http::StatusOK, answers);
}

// Starts from an array, so no options gives an empty list.
Response SearchAPI::ListSortOptions(ReqContext&) const {
  json::Value options = json::Value::Array();
  for (const dashboards::SortOption& option : services.Search.SortOptions()) {
    options.Append(json::Value::Object({{"name", option.Name},
                                        {"displayName", option.DisplayName},
                                        {"description", option.Description},
                                        {"meta", option.MetaName}}));
  }
  return response::JSON(http::StatusOK, json::Value::Object({{"sortOptions", options}}));
}

}  // namespace lumeris::api
