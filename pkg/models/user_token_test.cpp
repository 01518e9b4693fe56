/*
 * Checks the texts of the token errors, and that two of them can be recognised by their common
 * cause.
 */
#include "pkg/models/user_token.h"

#include "base/testkit/expect.h"
#include "pkg/models/errors.h"

namespace lumeris::models {
namespace {

TEST(TokenErrors, ExpiredAndRevokedAreBothInvalid) {
  const Error expired = errors::Of(TokenExpiredError{.UserID = 1, .TokenID = 2});
  const Error revoked = errors::Of(TokenRevokedError{.MaxConcurrentSessions = 3});
  EXPECT_EQ(expired.Text(), "invalid session token: user token expired");
  EXPECT_EQ(revoked.Text(), "invalid session token: user token revoked");
  // Holds through `Cause`, since the payload itself is of a different type.
  EXPECT_TRUE(expired.Is(ErrInvalidSessionToken));
  EXPECT_TRUE(revoked.Is(ErrInvalidSessionToken));
}

TEST(TokenErrors, AFailedCreationShowsItsInternalError) {
  // The message for the client, "Try later", must not end up in the error's text.
  EXPECT_EQ(errors::Of(CreateTokenErr{.ExternalErr = "Try later"}).Text(), "failed to create token");
  EXPECT_EQ(errors::Of(CreateTokenErr{.InternalErr = errors::New("locked")}).Text(), "locked");
}

}  // namespace
}  // namespace lumeris::models
