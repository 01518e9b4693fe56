/*
 * Walks through alerts, finds the screenshot that each one's annotation token stands for, and
 * hands it to a callback that may end the walk. An image that is missing only skips its alert,
 * while any other failure of the store ends the walk. The variant for distinct images is a filter
 * on top of that walk. Files of images are read separately.
 */
#include "pkg/services/ngalert/notifier/channels/images.h"

#include <map>
#include <optional>
#include <set>

#include "base/logging/logger.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/store/images.h"

namespace lumeris::ngalert::channels {
namespace {

/// Nothing for a token without one.
Result<std::optional<models::Image>> GetImage(const Context& ctx, const logging::Logger& logger,
                                              store::ImageStore& images, std::string_view token) {
  if (token.empty()) {
    return std::nullopt;
  }
  Result<models::Image> image = images.GetImage(ctx.WithTimeout(500ms), token);
  if (image) {
    return std::move(*image);
  }
  // A missing image is an answer and not a failure, so the walk goes on.
  if (image.Err().Is(models::ErrImageMissing)) {
    return std::nullopt;
  }
  logger.Warn("failed to get image with token", "token", token, "err", image.Err());
  return image.Err();
}

std::string_view TokenOf(const alertmanager::types::Alert& alert) {
  return alert.Annotations.Get(models::ImageTokenAnnotation);
}

}  // namespace

void WithStoredImages(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                      const alertmanager::types::AlertSlice& alerts, const UseImage& use) {
  // Holds the result for each token, also when there is no image, so alerts that share a token
  // cost one lookup. The keys point into the alerts, which must not change during the walk.
  std::map<std::string_view, std::optional<models::Image>> known;
  for (size_t index = 0; index < alerts.size(); ++index) {
    const auto [found, isNew] = known.try_emplace(TokenOf(*alerts[index]));
    if (isNew) {
      Result<std::optional<models::Image>> image = GetImage(ctx, logger, images, found->first);
      if (!image) {
        return;
      }
      found->second = std::move(*image);
    }
    if (found->second && !use(index, *found->second)) {
      return;
    }
  }
}

void WithDistinctImages(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                        const alertmanager::types::AlertSlice& alerts, const UseImage& use) {
  std::set<std::string_view> used;
  WithStoredImages(ctx, logger, images, alerts, [&](size_t index, const models::Image& image) {
    // A token seen before answers true, which goes on to the next alert without calling `use`.
    return !used.insert(TokenOf(*alerts[index])).second || use(index, image);
  });
}

Result<std::string> ReadImage(const std::string& path) {
  return TRY_OR(os::ReadFile(path::Clean(path)),
                error.Is(os::ErrNotExist) || error.Is(os::ErrPermission) ? Error(models::ErrImageMissing) : error);
}

}  // namespace lumeris::ngalert::channels
