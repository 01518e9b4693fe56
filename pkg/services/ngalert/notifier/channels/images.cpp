#include "pkg/services/ngalert/notifier/channels/images.h"

#include <optional>

#include "base/logging/logger.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/store/images.h"

namespace lumeris::ngalert::channels {
namespace {

/// Nothing for an alert without one.
Result<std::optional<models::Image>> GetImage(const Context& ctx, const logging::Logger& logger,
                                              store::ImageStore& images, const alertmanager::types::Alert& alert) {
  const std::string_view token = alert.Annotations.Get(models::ImageTokenAnnotation);
  if (token.empty()) {
    return std::nullopt;
  }
  Result<models::Image> image = images.GetImage(ctx.WithTimeout(500ms), token);
  if (image) {
    return std::move(*image);
  }
  if (image.Err().Is(models::ErrImageMissing)) {
    return std::nullopt;
  }
  logger.Warn("failed to get image with token", "token", token, "err", image.Err());
  return image.Err();
}

}  // namespace

void WithStoredImages(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                      const alertmanager::types::AlertSlice& alerts, const UseImage& use) {
  for (size_t index = 0; index < alerts.size(); ++index) {
    const Result<std::optional<models::Image>> image = GetImage(ctx, logger, images, *alerts[index]);
    if (!image || (*image && !use(index, **image))) {
      return;
    }
  }
}

Result<std::string> ReadImage(const std::string& path) {
  return TRY_OR(os::ReadFile(path::Clean(path)),
                error.Is(os::ErrNotExist) || error.Is(os::ErrPermission) ? Error(models::ErrImageMissing) : error);
}

}  // namespace lumeris::ngalert::channels
