/*
 * Describes the plug-in state event's fields, without separate JSON names.
 */
#include "pkg/models/plugin_events.h"

namespace lumeris::models {

DESCRIBE(PluginStateChangedEvent, FIELD(PluginId), FIELD(OrgId), FIELD(Enabled));

}  // namespace lumeris::models
