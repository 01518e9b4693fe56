#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/dashboard_thumbnail.h"

namespace lumeris::dashboardthumbs {

/// The version of the dashboard of which somebody has uploaded a preview, rather than that it was rendered.
inline constexpr int64_t ManuallyUploaded = -1;

struct SaveDashboardThumbnailCommand : models::DashboardThumbnailMeta {
  int64_t DashboardVersion = 0;
  Bytes Image;
  std::string MimeType;
  /// Of the data sources that the image shows. When they aren't known, a preview keeps those that it had.
  std::optional<std::vector<std::string>> DatasourceUIDs;
};

struct FindDashboardsWithStaleThumbnailsCommand {
  models::Theme Theme;
  models::ThumbnailKind Kind;
  bool IncludeManuallyUploadedThumbnails = false;  ///< Also those that nobody has marked as stale.
  bool IncludeThumbnailsWithEmptyDsUIDs = false;
};

/// A dashboard whose preview is to be rendered.
struct DashboardWithStaleThumbnail {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Uid;
  int64_t Version = 0;
  std::string Slug;
};
RECORD(DashboardWithStaleThumbnail);

/// The stored previews of dashboards. Their table exists only where previews are switched on. Safe to use from any
/// thread.
class Service {
 public:
  virtual ~Service() = default;

  /// `dashboards::ErrThumbnailNotFound` when there is none.
  virtual Result<models::DashboardThumbnail> GetThumbnail(const Context& ctx,
                                                          const models::DashboardThumbnailMeta& meta) = 0;

  /// Replaces an earlier one, which is then neither stale nor locked any more, and returns the id of the row. Fails
  /// with `dashboards::ErrDashboardNotFound`.
  virtual Result<int64_t> SaveThumbnail(const Context& ctx, const SaveDashboardThumbnailCommand& command) = 0;

  /// Fails with `dashboards::ErrThumbnailNotFound`.
  virtual Result<> UpdateThumbnailState(const Context& ctx, const models::ThumbnailState& state,
                                        const models::DashboardThumbnailMeta& meta) = 0;

  /// Of all organisations.
  virtual Result<int64_t> FindThumbnailCount(const Context& ctx) = 0;

  /// The dashboards of all organisations whose preview is missing, marked as stale, or of another version. Locked ones
  /// are never among them.
  virtual Result<std::vector<DashboardWithStaleThumbnail>> FindDashboardsWithStaleThumbnails(
      const Context& ctx, const FindDashboardsWithStaleThumbnailsCommand& command) = 0;
};

}  // namespace lumeris::dashboardthumbs
