#pragma once

#include <functional>
#include <string>

#include "alertmanager/types/alert.h"
#include "base/context/context.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::ngalert::models {
struct Image;
}
namespace lumeris::ngalert::store {
class ImageStore;
}

// The screenshots of alerts.
namespace lumeris::ngalert::channels {

/// Called with an alert's place in the list and its image. False ends the walk.
using UseImage = std::function<bool(size_t index, const models::Image& image)>;

/// Looks up the image of each alert that has one, in their order, for half a second each at most. When the store fails,
/// which is logged, the rest go without.
void WithStoredImages(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                      const alertmanager::types::AlertSlice& alerts, const UseImage& use);

/// Like `WithStoredImages`, but once for each image, with the first of the alerts that share it, like those of a panel.
void WithDistinctImages(const Context& ctx, const logging::Logger& logger, store::ImageStore& images,
                        const alertmanager::types::AlertSlice& alerts, const UseImage& use);

/// The content of an image's file. `models::ErrImageMissing` when it isn't there or may not be read.
Result<std::string> ReadImage(const std::string& path);

}  // namespace lumeris::ngalert::channels
