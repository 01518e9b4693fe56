/*
 * Lists the fields of the link between a user and an external identity, without JSON names.
 */
#include "pkg/models/user_auth.h"

namespace lumeris::models {

DESCRIBE(UserAuth, FIELD(Id), FIELD(UserId), FIELD(AuthModule), FIELD(AuthId), FIELD(Created), FIELD(OAuthAccessToken),
         FIELD(OAuthRefreshToken), FIELD(OAuthIdToken), FIELD(OAuthTokenType), FIELD(OAuthExpiry));

}  // namespace lumeris::models
