/*
 * Describes the fields of the comment records. The stored Comment gets no JSON names, while the
 * types exchanged with clients do, so renaming one of those changes what clients send or receive.
 */
#include "pkg/services/comments/models.h"

namespace lumeris::comments {

DESCRIBE(Comment, FIELD(Id), FIELD(GroupId), FIELD(UserId), FIELD(Content), FIELD(Created), FIELD(Updated));

DESCRIBE(CommentUser, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Login, .json = "login"),
         FIELD(Email, .json = "email"), FIELD(AvatarUrl, .json = "avatarUrl"));

// An absent user is left out of the JSON altogether.
DESCRIBE(CommentDto, FIELD(Id, .json = "id"), FIELD(UserId, .json = "userId"), FIELD(Content, .json = "content"),
         FIELD(Created, .json = "created"), FIELD(User, .json = "user,omitempty"));

DESCRIBE(CreateCmd, FIELD(ObjectType, .json = "objectType"), FIELD(ObjectID, .json = "objectId"),
         FIELD(Content, .json = "content"));

DESCRIBE(GetCmd, FIELD(ObjectType, .json = "objectType"), FIELD(ObjectID, .json = "objectId"),
         FIELD(Limit, .json = "limit"), FIELD(BeforeId, .json = "beforeId"));

}  // namespace lumeris::comments
