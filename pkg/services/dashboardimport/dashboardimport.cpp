/*
 * Gives the fields of the import's inputs, request and answer their JSON names. API clients send
 * and read these names, so changing one changes the API.
 */
#include "pkg/services/dashboardimport/dashboardimport.h"

namespace lumeris::dashboardimport {

DESCRIBE(ImportDashboardInput, FIELD(Type, .json = "type"), FIELD(PluginId, .json = "pluginId"),
         FIELD(Name, .json = "name"), FIELD(Value, .json = "value"));

// The name "-" keeps `Uid` and `TakeOverSharing` out of the JSON, so that only callers within the
// program can set them.
DESCRIBE(ImportDashboardRequest, FIELD(PluginId, .json = "pluginId"), FIELD(Path, .json = "path"),
         FIELD(Overwrite, .json = "overwrite"), FIELD(Dashboard, .json = "dashboard"), FIELD(Inputs, .json = "inputs"),
         FIELD(FolderId, .json = "folderId"), FIELD(Uid, .json = "-"), FIELD(TakeOverSharing, .json = "-"));

// Fields that the import leaves unset are written too, such as "description" as an empty text and
// "removed" as false.
DESCRIBE(ImportDashboardResponse, FIELD(UID, .json = "uid"), FIELD(PluginId, .json = "pluginId"),
         FIELD(Title, .json = "title"), FIELD(Imported, .json = "imported"), FIELD(ImportedUri, .json = "importedUri"),
         FIELD(ImportedUrl, .json = "importedUrl"), FIELD(Slug, .json = "slug"),
         FIELD(DashboardId, .json = "dashboardId"), FIELD(FolderId, .json = "folderId"),
         FIELD(ImportedRevision, .json = "importedRevision"), FIELD(Revision, .json = "revision"),
         FIELD(Description, .json = "description"), FIELD(Path, .json = "path"), FIELD(Removed, .json = "removed"));

}  // namespace lumeris::dashboardimport
