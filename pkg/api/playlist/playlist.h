#pragma once

#include <map>
#include <string>

#include "pkg/api/dtos/playlist.h"
#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace guardian { class Guardians; }
namespace playlist { class Service; struct PlaylistItemDTO; }
namespace routing { class RouteRegister; }
namespace search { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The routes under /api/playlists, in the caller's current organisation.
class PlaylistAPI {
 public:
  struct Services {
    playlist::Service& Playlists;
    dashboards::DashboardService& Dashboards;
    search::Service& Search;
    guardian::Guardians& Guardians;
  };

  explicit PlaylistAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  /// A guard: refuses a playlist that the organisation doesn't have.
  response::Response ValidateOrgPlaylist(models::ReqContext& c) const;

  response::Response SearchPlaylists(models::ReqContext& c) const;
  response::Response GetPlaylist(models::ReqContext& c) const;
  response::Response GetPlaylistItems(models::ReqContext& c) const;
  response::Response GetPlaylistDashboards(models::ReqContext& c) const;
  response::Response DeletePlaylist(models::ReqContext& c) const;
  response::Response CreatePlaylist(models::ReqContext& c) const;
  response::Response UpdatePlaylist(models::ReqContext& c) const;

  /// The items of the playlist that the route names.
  Result<std::vector<playlist::PlaylistItemDTO>> LoadPlaylistItemDTOs(const models::ReqContext& c) const;
  response::OrAnswer<std::vector<playlist::PlaylistItemDTO>> Items(const models::ReqContext& c) const;

  // These leave out dashboards that don't exist or that the caller may not see.

  response::OrAnswer<dtos::PlaylistDashboardsSlice> PopulateDashboardsByID(
      const models::ReqContext& c, const std::map<int64_t, int64_t>& orders) const;
  response::OrAnswer<dtos::PlaylistDashboardsSlice> PopulateDashboardsByTag(const models::ReqContext& c,
                                                                            const std::string& tag,
                                                                            int64_t order) const;

  const Services services;
};

}  // namespace lumeris::api
