#include "pkg/services/search/searchimpl/search.h"

#include <algorithm>

#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/star/star.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::search {
namespace {

using dashboards::SortOption;

std::vector<SortOption> BuiltInSortOptions() {
  return {{.Name = "alpha-asc",
           .DisplayName = "Alphabetically (A–Z)",
           .Description = "Sort results in an alphabetically ascending order",
           .Filter = {searchstore::TitleSorter{}}},
          {.Name = "alpha-desc",
           .DisplayName = "Alphabetically (Z–A)",
           .Description = "Sort results in an alphabetically descending order",
           .Filter = {searchstore::TitleSorter{.Descending = true}}}};
}

class SearchService final : public Service {
 public:
  SearchService(dashboards::DashboardService& dashboards, star::Service& stars)
      : dashboards(dashboards), stars(stars) {}

  Result<models::HitList> SearchHandler(const Context& ctx, const Query& query) override {
    dashboards::FindPersistedDashboardsQuery find{.Title = query.Title,
                                                  .SignedInUser = query.SignedInUser,
                                                  .IsStarred = query.IsStarred,
                                                  .DashboardIds = query.DashboardIds,
                                                  .DashboardUIDs = query.DashboardUIDs,
                                                  .Type = query.Type,
                                                  .FolderIds = query.FolderIds,
                                                  .Tags = query.Tags,
                                                  .Limit = query.Limit,
                                                  .Page = query.Page,
                                                  .Permission = query.Permission};
    const auto sort = std::ranges::find(sortOptions, query.Sort, &SortOption::Name);
    if (sort != sortOptions.end()) {
      find.Sort = *sort;
    }
    models::HitList hits = TRY(dashboards.SearchDashboards(ctx, find));
    if (query.Sort.empty()) {
      models::Sort(hits);
      for (models::Hit& hit : hits) {
        std::ranges::sort(hit.Tags);
      }
    }
    const star::GetUserStarsResult starred = TRY(stars.GetByUser(ctx, {.UserID = query.SignedInUser->UserID}));
    for (models::Hit& hit : hits) {
      hit.IsStarred = starred.UserStars.contains(hit.ID);
    }
    return hits;
  }

  std::vector<SortOption> SortOptions() const override { return sortOptions; }

 private:
  dashboards::DashboardService& dashboards;
  star::Service& stars;
  const std::vector<SortOption> sortOptions = BuiltInSortOptions();
};

}  // namespace

std::unique_ptr<Service> ProvideService(dashboards::DashboardService& dashboards, star::Service& stars) {
  return std::make_unique<SearchService>(dashboards, stars);
}

}  // namespace lumeris::search
