#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/records.h"

namespace lumeris::models {

/// The session of a signed-in browser. Time stamps are Unix seconds.
struct UserToken {
  int64_t Id = 0;
  int64_t UserId = 0;
  std::string AuthToken;
  std::string PrevAuthToken;
  std::string UserAgent;
  std::string ClientIp;
  bool AuthTokenSeen = false;
  int64_t SeenAt = 0;
  int64_t RotatedAt = 0;
  int64_t CreatedAt = 0;
  int64_t UpdatedAt = 0;
  int64_t RevokedAt = 0;
  std::string UnhashedToken;
};
RECORD(UserToken);

// Payloads of errors: made with `errors::Of(TokenExpiredError{...})`, found with `error.As<TokenExpiredError>()`.

/// No session could be opened. `ExternalErr` is what the client may be told.
struct CreateTokenErr {
  int StatusCode = 0;
  std::optional<Error> InternalErr;
  std::string ExternalErr;

  std::string Text() const;
};

/// Also is `ErrInvalidSessionToken`.
struct TokenExpiredError {
  int64_t UserID = 0;
  int64_t TokenID = 0;

  std::string Text() const;
  Error Cause() const;
};

/// Also is `ErrInvalidSessionToken`.
struct TokenRevokedError {
  int64_t UserID = 0;
  int64_t TokenID = 0;
  int64_t MaxConcurrentSessions = 0;

  std::string Text() const;
  Error Cause() const;
};

}  // namespace lumeris::models
