/*
 * Gives the record its JSON form, with the keys and their order as a marshalled listing shows
 * them.
 */
#include "pkg/services/plugindashboards/plugindashboards.h"

namespace lumeris::plugindashboards {

// Reference goes out as "path", the name under which the manifest gives the file; the other keys
// follow the members' names.
DESCRIBE(PluginDashboard, FIELD(UID, .json = "uid"), FIELD(PluginId, .json = "pluginId"), FIELD(Title, .json = "title"),
         FIELD(Imported, .json = "imported"), FIELD(ImportedUri, .json = "importedUri"),
         FIELD(ImportedUrl, .json = "importedUrl"), FIELD(Slug, .json = "slug"),
         FIELD(DashboardId, .json = "dashboardId"), FIELD(FolderId, .json = "folderId"),
         FIELD(ImportedRevision, .json = "importedRevision"), FIELD(Revision, .json = "revision"),
         FIELD(Description, .json = "description"), FIELD(Reference, .json = "path"),
         FIELD(Removed, .json = "removed"));

}  // namespace lumeris::plugindashboards
