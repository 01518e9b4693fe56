#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/dashboard_thumbs/service.h"

namespace lumeris::searchV2 {
class SearchService;
}

namespace lumeris::thumbs {

/// Of a dashboard; absent when nothing can tell.
using DatasourceUIDs = std::optional<std::vector<std::string>>;

/// The store of previews, as the crawler and the API use it. Safe to use from any thread.
class SQLThumbnailRepository {
 public:
  SQLThumbnailRepository(dashboardthumbs::Service& store, const searchV2::SearchService& search)
      : store(store), search(search) {}

  /// False also when the store fails.
  bool DoThumbnailsExist(const Context& ctx) const;

  Result<std::vector<dashboardthumbs::DashboardWithStaleThumbnail>> FindDashboardsWithStaleThumbnails(
      const Context& ctx, const models::Theme& theme, const models::ThumbnailKind& kind) const;

  /// Returns the id of the row, as does the next one.
  Result<int64_t> SaveFromBytes(const Context& ctx, std::string_view image, std::string_view mimeType,
                                const models::DashboardThumbnailMeta& meta, int64_t dashboardVersion,
                                const DatasourceUIDs& uids) const;

  /// The path must be absolute.
  Result<int64_t> SaveFromFile(const Context& ctx, std::string_view path, const models::DashboardThumbnailMeta& meta,
                               int64_t dashboardVersion, const DatasourceUIDs& uids) const;

 private:
  dashboardthumbs::Service& store;
  const searchV2::SearchService& search;
  const log::Logger logger = log::New("thumbnails_repo");
};

/// By the ending of the file's name.
std::string_view MimeTypeOf(std::string_view fileName);

}  // namespace lumeris::thumbs
