/*
 * Describes the session record and gives the token errors their texts. Expired and revoked tokens
 * both name `ErrInvalidSessionToken` as their cause, so that one check covers both.
 */
#include "pkg/models/user_token.h"

#include "pkg/models/errors.h"

namespace lumeris::models {

DESCRIBE(UserToken, FIELD(Id), FIELD(UserId), FIELD(AuthToken), FIELD(PrevAuthToken), FIELD(UserAgent), FIELD(ClientIp),
         FIELD(AuthTokenSeen), FIELD(SeenAt), FIELD(RotatedAt), FIELD(CreatedAt), FIELD(UpdatedAt), FIELD(RevokedAt),
         FIELD(UnhashedToken));

std::string CreateTokenErr::Text() const {
  // `ExternalErr` and `StatusCode` don't show up here, even when there is no internal error.
  return std::string(InternalErr ? InternalErr->Text() : "failed to create token");
}

std::string TokenExpiredError::Text() const {
  return text::Format("%s: user token expired", ErrInvalidSessionToken);
}

Error TokenExpiredError::Cause() const {
  return ErrInvalidSessionToken;
}

std::string TokenRevokedError::Text() const {
  return text::Format("%s: user token revoked", ErrInvalidSessionToken);
}

Error TokenRevokedError::Cause() const {
  return ErrInvalidSessionToken;
}

}  // namespace lumeris::models
