#pragma once

#include <string>
#include <string_view>

#include "base/json/value.h"
#include "base/time/time.h"

namespace lumeris::oauth2 {

/// What an authorisation server has issued (RFC 6749, section 5.1).
struct Token {
  std::string AccessToken;
  /// As the server wrote it; see `Type`.
  std::string TokenType;
  std::string RefreshToken;
  /// Zero when it does not expire.
  Time Expiry;
  /// An object with what else is known, or null; from a token endpoint, its whole answer. Copies of the token share it.
  json::Value Extra;

  /// Whether there is an access token that is good for at least ten more seconds.
  bool IsValidAt(Time now) const;

  /// The scheme for an "Authorization" field: the well-known ones in their usual spelling, "Bearer" when none is named.
  std::string_view Type() const;

  /// The value of an "Authorization" field.
  std::string Authorization() const;

  /// The extra member "id_token" of OpenID Connect; "" unless it is a text.
  std::string_view IDToken() const;
};

}  // namespace lumeris::oauth2
