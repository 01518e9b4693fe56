#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"

namespace lumeris::dtos {

struct PlaylistDashboard {
  int64_t Id = 0;
  std::string Slug;
  std::string Title;
  std::string Uri;
  std::string Url;
  int64_t Order = 0;
};
RECORD(PlaylistDashboard);

using PlaylistDashboardsSlice = std::vector<PlaylistDashboard>;

/// By `Order`.
void Sort(PlaylistDashboardsSlice& list);

}  // namespace lumeris::dtos
