/*
 * Decides whether a token can still be used and builds the header value that presents it.
 */
#include "base/oauth2/token.h"

#include "base/text/strings.h"

namespace lumeris::oauth2 {

// With an expiry ten seconds after `now` the token still passes, with nine it does not.
bool Token::IsValidAt(Time now) const {
  // The margin covers the way to whoever checks the token.
  return !AccessToken.empty() && (Expiry.IsZero() || Expiry >= now + std::chrono::seconds(10));
}

std::string_view Token::Type() const {
  if (TokenType.empty()) {
    return "Bearer";
  }
  for (const std::string_view known : {"Bearer", "MAC", "Basic"}) {
    if (text::AsciiEqualFold(TokenType, known)) {
      return known;
    }
  }
  // Unlike the literals above, this view points into the token and lasts no longer than it.
  return TokenType;
}

std::string Token::Authorization() const {
  return text::Concat(Type(), " ", AccessToken);
}

std::string_view Token::IDToken() const {
  return Extra["id_token"].AsString().value_or("");
}

}  // namespace lumeris::oauth2
