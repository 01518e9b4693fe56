/*
 * Gives `LoadingError` its JSON form, without `pluginId` when that is empty.
 */
#include "pkg/plugins/error_resolver.h"

namespace lumeris::plugins {

DESCRIBE(LoadingError, FIELD(ErrorCode, .json = "errorCode"), FIELD(PluginID, .json = "pluginId,omitempty"));

}  // namespace lumeris::plugins
