/*
 * Tells the ORM which columns fill an InfoDTO, the short form of a setting.
 */
#include "pkg/services/pluginsettings/pluginsettings.h"

namespace lumeris::pluginsettings {

DESCRIBE(InfoDTO, FIELD(PluginID, .orm = "plugin_id"), FIELD(OrgID, .orm = "org_id"), FIELD(Enabled), FIELD(Pinned),
         FIELD(PluginVersion));

}  // namespace lumeris::pluginsettings
