#pragma once

#include <string>

#include "base/records/records.h"

namespace lumeris::thumbs {

struct DashboardPreviewsSystemRequirements {
  bool Met = false;
  std::string RequiredImageRendererPluginVersion;  ///< Where the renderer is too old: the versions that would do.
};
RECORD(DashboardPreviewsSystemRequirements);

/// Whether previews can be made, and whether there are any.
struct DashboardPreviewsSetupConfig {
  DashboardPreviewsSystemRequirements SystemRequirements;
  bool ThumbnailsExist = false;
};
RECORD(DashboardPreviewsSetupConfig);

}  // namespace lumeris::thumbs
