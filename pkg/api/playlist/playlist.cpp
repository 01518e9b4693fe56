#include "pkg/api/playlist/playlist.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/models/errors.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/playlist/playlist.h"
#include "pkg/services/search/search.h"

namespace lumeris::api {
namespace {

constexpr int64_t DefaultLimit = 1000;
constexpr int64_t MaxDashboardsOfATag = 100;
constexpr std::string_view LoadingFailed = "Could not load dashboards";

const std::string& UIDParam(const models::ReqContext& c) {
  return request::Param(c, ":uid");
}

}  // namespace

void PlaylistAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireEditorRole;
  using routing::Wrap;
  const web::Handler validate = Wrap(this, &PlaylistAPI::ValidateOrgPlaylist);
  routes.Group(
      "/api/playlists",
      [&](routing::RouteRegister& playlists) {
        playlists.Get("/", Wrap(this, &PlaylistAPI::SearchPlaylists));
        playlists.Get("/:uid", validate, Wrap(this, &PlaylistAPI::GetPlaylist));
        playlists.Get("/:uid/items", validate, Wrap(this, &PlaylistAPI::GetPlaylistItems));
        playlists.Get("/:uid/dashboards", validate, Wrap(this, &PlaylistAPI::GetPlaylistDashboards));
        playlists.Delete("/:uid", RequireEditorRole, validate, Wrap(this, &PlaylistAPI::DeletePlaylist));
        playlists.Put("/:uid", RequireEditorRole, validate, Wrap(this, &PlaylistAPI::UpdatePlaylist));
        playlists.Post("/", RequireEditorRole, Wrap(this, &PlaylistAPI::CreatePlaylist));
      },
      middleware::RequireSignedIn);
}

response::Response PlaylistAPI::ValidateOrgPlaylist(models::ReqContext& c) const {
  TRY_OR(services.Playlists.Get(c.Ctx(), {UIDParam(c), c.OrgID}),
         response::For(error, "Failed to get playlist",
                       {{models::ErrPlaylistNotFound, http::StatusNotFound, "Playlist not found"}}));
  return {};
}

response::Response PlaylistAPI::SearchPlaylists(models::ReqContext& c) const {
  const int64_t limit = c.QueryInt("limit");
  const playlist::GetPlaylistsQuery query{
      .Name = c.Query("query"), .Limit = limit != 0 ? limit : DefaultLimit, .OrgId = c.OrgID};
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Playlists.Search(c.Ctx(), query), response::For(error, "Search failed")));
}

response::Response PlaylistAPI::GetPlaylist(models::ReqContext& c) const {
  const playlist::Playlist found =
      TRY_OR(services.Playlists.Get(c.Ctx(), {UIDParam(c), c.OrgID}), response::For(error, "Playlist not found"));
  std::vector<playlist::PlaylistItemDTO> items = TRY(Items(c));
  const playlist::PlaylistDTO shown{.Id = found.Id,
                                    .UID = found.UID,
                                    .Name = found.Name,
                                    .Interval = found.Interval,
                                    .OrgId = found.OrgId,
                                    .Items = std::move(items)};
  return response::JSON(http::StatusOK, shown);
}

response::Response PlaylistAPI::GetPlaylistItems(models::ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY(Items(c)));
}

response::Response PlaylistAPI::GetPlaylistDashboards(models::ReqContext& c) const {
  std::map<int64_t, int64_t> orderByID;
  std::vector<std::string> tags;
  std::map<std::string, int64_t> orderByTag;
  for (const playlist::PlaylistItemDTO& item : TRY(Items(c))) {
    if (item.Type == playlist::TypeDashboardByTag) {
      tags.push_back(item.Value);
      orderByTag[item.Value] = item.Order;
    } else if (const Result<int64_t> id = text::ParseInt(item.Value); id && item.Type == playlist::TypeDashboardByID) {
      orderByID[*id] = item.Order;
    }
  }
  auto list = TRY(PopulateDashboardsByID(c, orderByID));
  for (const std::string& tag : tags) {
    std::ranges::move(TRY(PopulateDashboardsByTag(c, tag, orderByTag[tag])), std::back_inserter(list));
  }
  dtos::Sort(list);
  return response::JSON(http::StatusOK, list);
}

response::OrAnswer<dtos::PlaylistDashboardsSlice> PlaylistAPI::PopulateDashboardsByID(
    const models::ReqContext& c, const std::map<int64_t, int64_t>& orders) const {
  dashboards::GetDashboardsQuery query{.WithoutData = true};
  for (const auto& [id, order] : orders) {
    query.DashboardIds.push_back(id);
  }
  dtos::PlaylistDashboardsSlice list;
  if (orders.empty()) {
    return list;
  }
  const std::vector<models::Dashboard> found =
      TRY_OR(services.Dashboards.GetDashboards(c.Ctx(), query), response::For(error, LoadingFailed));
  for (const models::Dashboard& dashboard : found) {
    if (dashboard.OrgId != c.OrgID) {
      continue;
    }
    const Result<bool> visible = services.Guardians.New(c.Ctx(), dashboard.Id, c.OrgID, c.User())->CanView();
    // Somebody may have deleted the dashboard, or its folder, a moment ago.
    const bool isGone = visible.Is(dashboards::ErrDashboardNotFound) || visible.Is(dashboards::ErrFolderNotFound);
    if (!isGone && TRY_OR(visible, response::For(error, LoadingFailed))) {
      list.push_back({.Id = dashboard.Id,
                      .Slug = dashboard.Slug,
                      .Title = dashboard.Title,
                      .Uri = "db/" + dashboard.Slug,
                      .Url = models::GetDashboardUrl(dashboard.Uid, dashboard.Slug),
                      .Order = orders.at(dashboard.Id)});
    }
  }
  return list;
}

response::OrAnswer<dtos::PlaylistDashboardsSlice> PlaylistAPI::PopulateDashboardsByTag(const models::ReqContext& c,
                                                                                       const std::string& tag,
                                                                                       int64_t order) const {
  dtos::PlaylistDashboardsSlice list;
  const search::Query query{.Tags = {tag}, .SignedInUser = &c.User(), .Limit = MaxDashboardsOfATag};
  const models::HitList found =
      TRY_OR(services.Search.SearchHandler(c.Ctx(), query), response::For(error, LoadingFailed));
  for (const models::Hit& hit : found) {
    list.push_back({hit.ID, hit.Slug, hit.Title, hit.URI, hit.URL, order});
  }
  return list;
}

response::Response PlaylistAPI::DeletePlaylist(models::ReqContext& c) const {
  TRY_OR(services.Playlists.Delete(c.Ctx(), {UIDParam(c), c.OrgID}), response::For(error, "Failed to delete playlist"));
  return response::JSON(http::StatusOK, R"("")");
}

response::Response PlaylistAPI::CreatePlaylist(models::ReqContext& c) const {
  auto command = TRY(request::Bound<playlist::CreatePlaylistCommand>(c));
  command.OrgId = c.OrgID;
  return response::JSON(http::StatusOK, TRY_OR(services.Playlists.Create(c.Ctx(), command),
                                               response::For(error, "Failed to create playlist")));
}

response::Response PlaylistAPI::UpdatePlaylist(models::ReqContext& c) const {
  constexpr std::string_view Failed = "Failed to save playlist";
  auto command = TRY(request::Bound<playlist::UpdatePlaylistCommand>(c));
  command.OrgId = c.OrgID;
  command.UID = UIDParam(c);
  playlist::PlaylistDTO updated = TRY_OR(services.Playlists.Update(c.Ctx(), command), response::For(error, Failed));
  updated.Items = TRY_OR(LoadPlaylistItemDTOs(c), response::For(error, Failed));
  return response::JSON(http::StatusOK, updated);
}

response::OrAnswer<std::vector<playlist::PlaylistItemDTO>> PlaylistAPI::Items(const models::ReqContext& c) const {
  return TRY_OR(LoadPlaylistItemDTOs(c), response::For(error, "Could not load playlist items"));
}

Result<std::vector<playlist::PlaylistItemDTO>> PlaylistAPI::LoadPlaylistItemDTOs(const models::ReqContext& c) const {
  std::vector<playlist::PlaylistItemDTO> shown;
  for (const playlist::PlaylistItem& item : TRY(services.Playlists.GetItems(c.Ctx(), {UIDParam(c), c.OrgID}))) {
    shown.push_back({item.Id, item.PlaylistId, item.Type, item.Title, item.Value, item.Order});
  }
  return shown;
}

}  // namespace lumeris::api
