/*
 * Describes an invitation or sign-up in two forms, the stored row and the one with JSON names for
 * lists.
 */
#include "pkg/models/temp_user.h"

namespace lumeris::models {

DESCRIBE(TempUser, FIELD(Id), FIELD(OrgId), FIELD(Version), FIELD(Email), FIELD(Name), FIELD(Role),
         FIELD(InvitedByUserId), FIELD(Status), FIELD(EmailSent), FIELD(EmailSentOn), FIELD(Code), FIELD(RemoteAddr),
         FIELD(Created), FIELD(Updated));

// The row's `InvitedByUserId` gives way to the inviter's login, email and name. `Created` is the
// one field whose JSON name differs from the member's: `createdOn`.
DESCRIBE(TempUserDTO, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "orgId"), FIELD(Name, .json = "name"),
         FIELD(Email, .json = "email"), FIELD(Role, .json = "role"), FIELD(InvitedByLogin, .json = "invitedByLogin"),
         FIELD(InvitedByEmail, .json = "invitedByEmail"), FIELD(InvitedByName, .json = "invitedByName"),
         FIELD(Code, .json = "code"), FIELD(Status, .json = "status"), FIELD(Url, .json = "url"),
         FIELD(EmailSent, .json = "emailSent"), FIELD(EmailSentOn, .json = "emailSentOn"),
         FIELD(Created, .json = "createdOn"));

}  // namespace lumeris::models
