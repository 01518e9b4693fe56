/*
 * Fixes the JSON keys of a dashboard's metadata and of the answer that pairs it with the dashboard
 * model. The tables nest: the annotation actions sit inside the annotation permission, which sits
 * inside the metadata, which becomes "meta" beside "dashboard".
 */
#include "pkg/api/dtos/dashboard.h"

namespace lumeris::dtos {

DESCRIBE(AnnotationActions, FIELD(CanAdd, .json = "canAdd"), FIELD(CanEdit, .json = "canEdit"),
         FIELD(CanDelete, .json = "canDelete"));

DESCRIBE(AnnotationPermission, FIELD(Dashboard, .json = "dashboard"), FIELD(Organization, .json = "organization"));

// Only the first four keys are left out when empty. The others have no omitempty, so a refused
// right still shows as "canSave":false instead of a missing key. The spelling does not always
// follow the member: HasACL becomes "hasAcl" and PublicDashboardUID becomes "publicDashboardUid".
DESCRIBE(DashboardMeta, FIELD(IsStarred, .json = "isStarred,omitempty"), FIELD(IsHome, .json = "isHome,omitempty"),
         FIELD(IsSnapshot, .json = "isSnapshot,omitempty"), FIELD(Type, .json = "type,omitempty"),
         FIELD(CanSave, .json = "canSave"), FIELD(CanEdit, .json = "canEdit"), FIELD(CanAdmin, .json = "canAdmin"),
         FIELD(CanStar, .json = "canStar"), FIELD(CanDelete, .json = "canDelete"), FIELD(Slug, .json = "slug"),
         FIELD(Url, .json = "url"), FIELD(Expires, .json = "expires"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"), FIELD(UpdatedBy, .json = "updatedBy"),
         FIELD(CreatedBy, .json = "createdBy"), FIELD(Version, .json = "version"), FIELD(HasACL, .json = "hasAcl"),
         FIELD(IsFolder, .json = "isFolder"), FIELD(FolderId, .json = "folderId"),
         FIELD(FolderUid, .json = "folderUid"), FIELD(FolderTitle, .json = "folderTitle"),
         FIELD(FolderUrl, .json = "folderUrl"), FIELD(Provisioned, .json = "provisioned"),
         FIELD(ProvisionedExternalId, .json = "provisionedExternalId"),
         FIELD(AnnotationsPermissions, .json = "annotationsPermissions"),
         FIELD(PublicDashboardAccessToken, .json = "publicDashboardAccessToken"),
         FIELD(PublicDashboardUID, .json = "publicDashboardUid"),
         FIELD(PublicDashboardEnabled, .json = "publicDashboardEnabled"));

DESCRIBE(DashboardFullWithMeta, FIELD(Meta, .json = "meta"), FIELD(Dashboard, .json = "dashboard"));

}  // namespace lumeris::dtos
