/*
 * Sends a token request and turns the answer into a `Token` or an error. `FetchToken` limits the
 * time and the size, then hands over to `ParseTokenAnswer`, which first brings JSON and forms into
 * one JSON object, so that the later steps need not know the format. Refusals are recognised
 * before anything else is asked of the body. The errors made while parsing quote no more of it
 * than the server's code and description, blanked and shortened. `MetadataClient` stands apart and
 * only sets up a client.
 */
#include "base/oauth2/endpoint.h"

#include <algorithm>
#include <cmath>

#include "base/http/content/content_type.h"
#include "base/http/transport.h"
#include "base/json/reader.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::oauth2 {
namespace {

/// Of a refusal's code and description, which end up in logs.
constexpr size_t MaxQuotedCharacters = 500;

bool IsForm(const TokenAnswer& answer) {
  // A type that is missing or unreadable becomes empty, and the body is then tried as JSON.
  const std::string type = http::ParseMediaType(answer.ContentType).Or({}).Type;
  // JSON is also sent under these types, and a form does not begin with a brace.
  return (type == "application/x-www-form-urlencoded" || type == "text/plain") &&
         !text::TrimLeftSpace(answer.Body).starts_with('{');
}

/// An object, or null when the body is unreadable. The readers' reasons are dropped, because they quote the input.
json::Value ReadMembers(const TokenAnswer& answer) {
  if (!IsForm(answer)) {
    const json::Value document = json::Parse(answer.Body).Or(nullptr);
    // A list, a string or a number is valid JSON but has no members, so it counts as unreadable.
    return document.IsObject() ? document : nullptr;
  }
  const Result<url::Values> form = url::ParseQuery(text::TrimSpace(answer.Body));
  if (!form) {
    return nullptr;
  }
  json::Value members = json::Value::Object();
  for (const auto& [name, values] : *form) {
    // The first value counts when a name is repeated. Each is stored as text, which is why
    // `ReadSeconds` takes numbers in strings too.
    members.Set(name, values.front());
  }
  return members;
}

std::string TextOf(const json::Value& member) {
  // A member of another type reads as empty, so `{"access_token":7}` is treated like an answer
  // without a token.
  return std::string(member.AsString().value_or(""));
}

std::string Blanked(std::string text, std::span<const std::string> secrets) {
  for (const std::string& secret : secrets) {
    text = text::ReplaceAll(text::ReplaceAll(text, secret, "xxxxx"), url::QueryEscape(secret), "xxxxx");
  }
  // Shortened only after the blanking. The other way round, a secret across the limit would leave
  // its first part behind, which no longer matches.
  return std::string(text::FirstRunes(text, MaxQuotedCharacters));
}

/// 0 when the member is absent. Cut to what every database can hold as a time, also when it is added to the present.
Result<int64_t> ReadSeconds(const json::Value& members, std::string_view name) {
  constexpr double Limit = 9e9;
  const json::Value& member = members[name];
  if (member.IsNull() || member.AsString() == "") {
    return 0;
  }
  const std::optional<double> seconds =
      member.IsString() ? text::ParseFloat(*member.AsString()).OrNothing() : member.AsDouble();
  // NaN has to go before the cast, because clamping does not remove it and converting it to an
  // integer is undefined.
  if (!seconds || std::isnan(*seconds)) {
    return errors::Format("oauth2: %q in the token answer is no number", name);
  }
  // Clamped while still a double, since casting a value like 1e30 directly would be undefined as
  // well.
  return static_cast<int64_t>(std::clamp(*seconds, -Limit, Limit));
}

Result<Time> ReadExpiry(const json::Value& members, Time now) {
  // A lifetime other than 0 settles the matter, and "expires_on" is not looked at. A negative one
  // gives an end in the past.
  if (const int64_t lifetime = TRY(ReadSeconds(members, "expires_in")); lifetime != 0) {
    return now + std::chrono::seconds(lifetime);
  }
  const int64_t end = TRY(ReadSeconds(members, "expires_on"));
  // The default `Time` stands for a token without a known end.
  return end != 0 ? Time::FromUnix(end) : Time();
}

}  // namespace

std::string Refusal::Text() const {
  std::string text = text::Format("oauth2: cannot fetch token: %d %s", StatusCode, http::StatusText(StatusCode));
  for (const std::string& detail : {Code, Description}) {
    // Without a code and a description the text ends after the status, as in "502 Bad Gateway".
    if (!detail.empty()) {
      text += text::Format(": %q", detail);
    }
  }
  return text;
}

Result<Token> ParseTokenAnswer(const TokenAnswer& answer, Time now, std::span<const std::string> secrets) {
  const json::Value members = ReadMembers(answer);
  // Some servers refuse with status 200.
  if (std::string code = TextOf(members["error"]); answer.StatusCode / 100 != 2 || !code.empty()) {
    // Comes before the check for an unreadable body, so an HTML page with status 502 is reported
    // by its status.
    return errors::Of(Refusal{.StatusCode = answer.StatusCode,
                              .Code = Blanked(std::move(code), secrets),
                              .Description = Blanked(TextOf(members["error_description"]), secrets)});
  }
  // Only answers with a 2xx status and no error code get this far.
  if (members.IsNull()) {
    return errors::Format("oauth2: the token answer with status %d is neither a JSON object nor a form",
                          answer.StatusCode);
  }
  Token token{.AccessToken = TextOf(members["access_token"]),
              .TokenType = TextOf(members["token_type"]),
              .RefreshToken = TextOf(members["refresh_token"]),
              .Extra = members};
  if (token.AccessToken.empty()) {
    return errors::Format("oauth2: the token answer with status %d has no access_token", answer.StatusCode);
  }
  token.Expiry = TRY(ReadExpiry(members, now));
  return token;
}

Result<Token> FetchToken(const http::Client& client, http::Request request, const tasks::Clock& clock,
                         std::span<const std::string> secrets) {
  // Must live until the body has been read, because the time limit covers both the request and the
  // reading.
  const CancelScope limited = request.Context.WithTimeout(RequestTimeout);
  request.Context = limited;
  const http::Response response = TRY(client.Do(std::move(request)));
  const std::string body =
      TRY_OR(io::ReadAll(*response.Body, MaxAnswerSize), errors::Format("oauth2: cannot fetch token: %w", error));
  // The clock is read after the answer has arrived, and a relative lifetime counts from then.
  return ParseTokenAnswer({response.StatusCode, response.Header.Get("Content-Type"), body}, clock.Now(), secrets);
}

http::Client MetadataClient() {
  // A null proxy means none at all, even when the environment names one.
  return {.Transport = http::NewTransport({.Dial = http::DialTCP({.Timeout = 2s}), .Proxy = nullptr}),
          .FollowRedirects = false};
}

}  // namespace lumeris::oauth2
