/*
 * Gives the events their JSON form: every field of each struct in the header is listed here with
 * its key. The keys are spelled out one by one, so they don't depend on the members' names, and
 * differences in spelling, such as `ID` and `Id`, don't reach the JSON, where both are `id`.
 */
#include "pkg/events/events.h"

namespace lumeris::events {

DESCRIBE(SignUpStarted, FIELD(Timestamp, .json = "timestamp"), FIELD(Email, .json = "email"),
         FIELD(Code, .json = "code"));

DESCRIBE(SignUpCompleted, FIELD(Timestamp, .json = "timestamp"), FIELD(Name, .json = "name"),
         FIELD(Email, .json = "email"));

// `Title` goes out as `name`, the key that the data source, organisation and user events use for
// `Name`.
DESCRIBE(FolderTitleUpdated, FIELD(Timestamp, .json = "timestamp"), FIELD(Title, .json = "name"),
         FIELD(ID, .json = "id"), FIELD(UID, .json = "uid"), FIELD(OrgID, .json = "org_id"));

DESCRIBE(DataSourceCreated, FIELD(Timestamp, .json = "timestamp"), FIELD(Name, .json = "name"), FIELD(ID, .json = "id"),
         FIELD(UID, .json = "uid"), FIELD(OrgID, .json = "org_id"));

DESCRIBE(DataSourceDeleted, FIELD(Timestamp, .json = "timestamp"), FIELD(Name, .json = "name"), FIELD(ID, .json = "id"),
         FIELD(UID, .json = "uid"), FIELD(OrgID, .json = "org_id"));

DESCRIBE(OrgCreated, FIELD(Timestamp, .json = "timestamp"), FIELD(Id, .json = "id"), FIELD(Name, .json = "name"));

DESCRIBE(OrgUpdated, FIELD(Timestamp, .json = "timestamp"), FIELD(Id, .json = "id"), FIELD(Name, .json = "name"));

DESCRIBE(UserCreated, FIELD(Timestamp, .json = "timestamp"), FIELD(Id, .json = "id"), FIELD(Name, .json = "name"),
         FIELD(Login, .json = "login"), FIELD(Email, .json = "email"));

DESCRIBE(UserUpdated, FIELD(Timestamp, .json = "timestamp"), FIELD(Id, .json = "id"), FIELD(Name, .json = "name"),
         FIELD(Login, .json = "login"), FIELD(Email, .json = "email"));

}  // namespace lumeris::events
