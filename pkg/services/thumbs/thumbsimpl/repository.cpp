/*
 * Puts the store of previews behind calls that log their own failures when they save or count.
 * SaveFromFile reads the file, takes the type from its name and goes on to SaveFromBytes, so both
 * ways of saving end in the same store call.
 */
#include "pkg/services/thumbs/thumbsimpl/repository.h"

#include "base/os/file.h"
#include "pkg/services/searchV2/search.h"

namespace lumeris::thumbs {

using models::DashboardThumbnailMeta;

std::string_view MimeTypeOf(std::string_view fileName) {
  // Whatever doesn't end in ".webp" counts as PNG, also a name without an ending.
  return fileName.ends_with(".webp") ? "image/webp" : "image/png";
}

bool SQLThumbnailRepository::DoThumbnailsExist(const Context& ctx) const {
  const Result<int64_t> count = store.FindThumbnailCount(ctx);
  if (!count) {
    logger.Error("Error finding thumbnails", "err", count.Err());
  }
  // The count may be read only after the check that there is one.
  return count && *count > 0;
}

Result<std::vector<dashboardthumbs::DashboardWithStaleThumbnail>>
SQLThumbnailRepository::FindDashboardsWithStaleThumbnails(const Context& ctx, const models::Theme& theme,
                                                          const models::ThumbnailKind& kind) const {
  // With the search on, a preview without data source ids counts as stale, so that a new render
  // can add them. With it off the ids can't be found, and such previews would come up as stale in
  // crawl after crawl.
  return store.FindDashboardsWithStaleThumbnails(
      ctx, {.Theme = theme, .Kind = kind, .IncludeThumbnailsWithEmptyDsUIDs = !search.IsDisabled()});
}

Result<int64_t> SQLThumbnailRepository::SaveFromBytes(const Context& ctx, std::string_view image,
                                                      std::string_view mimeType, const DashboardThumbnailMeta& meta,
                                                      int64_t dashboardVersion, const DatasourceUIDs& uids) const {
  Result<int64_t> saved = store.SaveThumbnail(
      ctx, {meta, dashboardVersion, Bytes(image.begin(), image.end()), std::string(mimeType), uids});
  if (!saved) {
    logger.Error("Error saving to the db", "dashboardUID", meta.DashboardUID, "err", saved.Err());
  }
  return saved;
}

Result<int64_t> SQLThumbnailRepository::SaveFromFile(const Context& ctx, std::string_view path,
                                                     const DashboardThumbnailMeta& meta, int64_t dashboardVersion,
                                                     const DatasourceUIDs& uids) const {
  // A relative path would depend on the directory that the server was started in.
  if (!path.starts_with('/')) {
    logger.Error("Received relative path", "dashboardUID", meta.DashboardUID, "err", path);
    return errors::New("relative paths are not supported");
  }
  const Result<std::string> image = os::ReadFile(path);
  if (!image) {
    logger.Error("error reading file", "dashboardUID", meta.DashboardUID, "err", image.Err());
    return image.Err();
  }
  return SaveFromBytes(ctx, *image, MimeTypeOf(path), meta, dashboardVersion, uids);
}

}  // namespace lumeris::thumbs
