#pragma once

// The answers of a token endpoint (RFC 6749, sections 5.1 and 5.2). No error shows a token or a secret.

#include <span>
#include <string>
#include <string_view>

#include "base/http/client.h"
#include "base/oauth2/token.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::oauth2 {

/// What a request to an authorisation server may take, and how large its answer may be.
inline constexpr Duration RequestTimeout = 30s;
inline constexpr size_t MaxAnswerSize = size_t{10} << 20;

/// The payload of the error when the endpoint has answered, but refuses.
struct Refusal {
  int StatusCode = 0;
  std::string Code;  ///< Such as "invalid_grant"; empty when the answer names none.
  std::string Description;

  std::string Text() const;
};

struct TokenAnswer {
  int StatusCode = http::StatusOK;
  std::string_view ContentType;
  std::string_view Body;
};

/// Reads a JSON object, or a form where the content type says so or says "text/plain". The expiry comes from
/// "expires_in" or else "expires_on", each a number or a text. `secrets` are blanked out of a `Refusal`, since servers
/// like to quote what they refuse.
Result<Token> ParseTokenAnswer(const TokenAnswer& answer, Time now, std::span<const std::string> secrets = {});

/// Sends any request that is answered with a token, within the limits above. For the grants of OAuth see `Client`.
Result<Token> FetchToken(const http::Client& client, http::Request request, const tasks::Clock& clock,
                         std::span<const std::string> secrets = {});

/// For the metadata service that gives a cloud machine its tokens. No proxy can reach it, or may see what it says.
/// Where it does not accept a connection at once, there is none.
http::Client MetadataClient();

}  // namespace lumeris::oauth2
