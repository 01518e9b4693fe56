/*
 * Gives the JSON keys of a folder in full and of an entry in a list of folders. Both drop
 * accessControl when it is empty, while the rights of the full folder, such as canSave, are
 * written even when false.
 */
#include "pkg/api/dtos/folder.h"

namespace lumeris::dtos {

DESCRIBE(Folder, FIELD(Id, .json = "id"), FIELD(Uid, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(Url, .json = "url"), FIELD(HasACL, .json = "hasAcl"), FIELD(CanSave, .json = "canSave"),
         FIELD(CanEdit, .json = "canEdit"), FIELD(CanAdmin, .json = "canAdmin"), FIELD(CanDelete, .json = "canDelete"),
         FIELD(CreatedBy, .json = "createdBy"), FIELD(Created, .json = "created"),
         FIELD(UpdatedBy, .json = "updatedBy"), FIELD(Updated, .json = "updated"), FIELD(Version, .json = "version"),
         FIELD(AccessControl, .json = "accessControl,omitempty"));

DESCRIBE(FolderSearchHit, FIELD(Id, .json = "id"), FIELD(Uid, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(AccessControl, .json = "accessControl,omitempty"));

}  // namespace lumeris::dtos
