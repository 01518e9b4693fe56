/*
 * Gives the fields of the records in models.h their JSON names and marks the required ones. The
 * names are what clients send and read, so renaming one changes the API even if the C++ field
 * keeps its name.
 */
#include "pkg/services/libraryelements/models.h"

namespace lumeris::libraryelements {

DESCRIBE(LibraryElementDTOMetaUser, FIELD(ID, .json = "id"), FIELD(Name, .json = "name"),
         FIELD(AvatarURL, .json = "avatarUrl"));

// Both users are nested objects that use the names described above.
DESCRIBE(LibraryElementDTOMeta, FIELD(FolderName, .json = "folderName"), FIELD(FolderUID, .json = "folderUid"),
         FIELD(ConnectedDashboards, .json = "connectedDashboards"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"), FIELD(CreatedBy, .json = "createdBy"),
         FIELD(UpdatedBy, .json = "updatedBy"));

// "folderUid" stands here and again inside "meta", so a change to one probably concerns the other.
DESCRIBE(LibraryElementDTO, FIELD(ID, .json = "id"), FIELD(OrgID, .json = "orgId"), FIELD(FolderID, .json = "folderId"),
         FIELD(FolderUID, .json = "folderUid"), FIELD(UID, .json = "uid"), FIELD(Name, .json = "name"),
         FIELD(Kind, .json = "kind"), FIELD(Type, .json = "type"), FIELD(Description, .json = "description"),
         FIELD(Model, .json = "model"), FIELD(Version, .json = "version"), FIELD(Meta, .json = "meta"));

DESCRIBE(LibraryElementConnectionDTO, FIELD(ID, .json = "id"), FIELD(Kind, .json = "kind"),
         FIELD(ElementID, .json = "elementId"), FIELD(ConnectionID, .json = "connectionId"),
         FIELD(ConnectionUID, .json = "connectionUid"), FIELD(Created, .json = "created"),
         FIELD(CreatedBy, .json = "createdBy"));

// Only the kind is marked as required; the other fields have defaults in models.h.
DESCRIBE(CreateLibraryElementCommand, FIELD(FolderID, .json = "folderId"), FIELD(FolderUID, .json = "folderUid"),
         FIELD(Name, .json = "name"), FIELD(Model, .json = "model"), FIELD(Kind, .json = "kind", .binding = "Required"),
         FIELD(UID, .json = "uid"));

// The version is required as well, since it tells which state of the element the caller has read.
// The default folder id is SameFolder, not 0, because 0 is the General folder.
DESCRIBE(PatchLibraryElementCommand, FIELD(FolderID, .json = "folderId"), FIELD(FolderUID, .json = "folderUid"),
         FIELD(Name, .json = "name"), FIELD(Model, .json = "model"), FIELD(Kind, .json = "kind", .binding = "Required"),
         FIELD(Version, .json = "version", .binding = "Required"), FIELD(UID, .json = "uid"));

DESCRIBE(LibraryElementSearchResult, FIELD(TotalCount, .json = "totalCount"), FIELD(Elements, .json = "elements"),
         FIELD(Page, .json = "page"), FIELD(PerPage, .json = "perPage"));

}  // namespace lumeris::libraryelements
