#include "pkg/services/thumbs/setup.h"

namespace lumeris::thumbs {

DESCRIBE(DashboardPreviewsSystemRequirements, FIELD(Met, .json = "met"),
         FIELD(RequiredImageRendererPluginVersion, .json = "requiredImageRendererPluginVersion"));

DESCRIBE(DashboardPreviewsSetupConfig, FIELD(SystemRequirements, .json = "systemRequirements"),
         FIELD(ThumbnailsExist, .json = "thumbnailsExist"));

}  // namespace lumeris::thumbs
