#include "pkg/api/dtos/playlist.h"

#include <algorithm>

namespace lumeris::dtos {

DESCRIBE(PlaylistDashboard, FIELD(Id, .json = "id"), FIELD(Slug, .json = "slug"), FIELD(Title, .json = "title"),
         FIELD(Uri, .json = "uri"), FIELD(Url, .json = "url"), FIELD(Order, .json = "order"));

void Sort(PlaylistDashboardsSlice& list) {
  std::ranges::sort(list, {}, &PlaylistDashboard::Order);
}

}  // namespace lumeris::dtos
