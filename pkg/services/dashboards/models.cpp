/*
 * Tells the records library which fields each dashboard type has, and their names in the database
 * or in JSON where these are given explicitly.
 */
#include "pkg/services/dashboards/models.h"

namespace lumeris::dashboards {

DESCRIBE(DashboardProvisioning, FIELD(Id), FIELD(DashboardId), FIELD(Name), FIELD(ExternalId), FIELD(CheckSum),
         FIELD(Updated));

DESCRIBE(ProvisionedDashboardData, EMBEDDED(DashboardProvisioning), FIELD(Uid), FIELD(Title), FIELD(FolderId),
         FIELD(UpdatedBy));

DESCRIBE(DashboardRef, FIELD(Uid), FIELD(Slug));

DESCRIBE(DashboardTagCloudItem, FIELD(Term, .json = "term"), FIELD(Count, .json = "count"));

// Fields with `ID` or `UID` in capitals have their columns spelt out; the others go by their
// default names.
DESCRIBE(DashboardSearchProjection, FIELD(ID, .orm = "id"), FIELD(UID, .orm = "uid"), FIELD(Title), FIELD(Slug),
         FIELD(Term), FIELD(IsFolder), FIELD(FolderID, .orm = "folder_id"), FIELD(FolderUID, .orm = "folder_uid"),
         FIELD(FolderSlug), FIELD(FolderTitle), FIELD(SortMeta));

}  // namespace lumeris::dashboards
