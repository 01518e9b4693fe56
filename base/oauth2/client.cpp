/*
 * Builds the URL that starts an authorisation and trades codes, refresh tokens and other grants
 * for tokens. `Exchange` and `Renew` only fill in a form; `Grant` decides where the credentials
 * go, and `Post` sends them along with a list of secrets to be blanked in refusals. The place that
 * has worked is kept in `style`, which all callers of one client share. `Authorized` puts a
 * `TokenSource` before an HTTP client, and the source's mutex lets one caller at a time renew the
 * token.
 */
#include "base/oauth2/client.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"

namespace lumeris::oauth2 {
namespace {

void SetUnlessEmpty(url::Values& values, std::string_view name, std::string value) {
  // An empty value leaves alone what the caller has set under that name, such as a "scope" among
  // the options.
  if (!value.empty()) {
    values.Set(name, std::move(value));
  }
}

/// All that a request carries, but for the parameters that are known to be harmless.
std::vector<std::string> SecretsOf(const url::Values& form) {
  std::vector<std::string> secrets;
  for (const auto& [name, values] : form) {
    if (name != "grant_type" && name != "client_id" && name != "scope" && name != "redirect_uri") {
      secrets.insert(secrets.end(), values.begin(), values.end());
    }
  }
  return secrets;
}

const Refusal* RefusalOf(const Result<Token>& outcome) {
  // Null for a success and also for a failure that is no refusal, such as a broken connection.
  return outcome.Ok() ? nullptr : outcome.Err().As<Refusal>();
}

}  // namespace

std::string Client::AuthCodeURL(std::string_view state, url::Values options) const {
  // Set after the caller's options, so these cannot replace the fixed parameters.
  options.Set("response_type", "code");
  options.Set("client_id", config.ClientID);
  SetUnlessEmpty(options, "redirect_uri", config.RedirectURL);
  SetUnlessEmpty(options, "scope", text::Join(config.Scopes, " "));
  SetUnlessEmpty(options, "state", std::string(state));
  return text::Concat(config.AuthURL, config.AuthURL.contains('?') ? "&" : "?", options.Encode());
}

Result<Token> Client::Exchange(const Context& ctx, const http::Client& via, std::string_view code,
                               url::Values options) const {
  options.Set("grant_type", "authorization_code");
  options.Set("code", std::string(code));
  SetUnlessEmpty(options, "redirect_uri", config.RedirectURL);
  return Grant(ctx, via, options);
}

Result<Token> Client::Renew(const Context& ctx, const http::Client& via, const Token& token) const {
  if (token.IsValidAt(clock.Now())) {
    return token;
  }
  if (token.RefreshToken.empty()) {
    return ErrNoRefreshToken;
  }
  const url::Values form{{"grant_type", "refresh_token"}, {"refresh_token", token.RefreshToken}};
  Token successor = TRY(Grant(ctx, via, form));
  if (successor.RefreshToken.empty()) {
    // A server may leave out the refresh token when the old one stays in use. Without this copy
    // the next renewal would fail with `ErrNoRefreshToken`.
    successor.RefreshToken = token.RefreshToken;
  }
  return successor;
}

Result<Token> Client::Grant(const Context& ctx, const http::Client& via, const url::Values& form) const {
  // With both empty, `Post` adds nothing to the form, whereas the other style would send an
  // Authorization header with an empty pair.
  if (config.ClientID.empty() && config.ClientSecret.empty()) {
    return Post(ctx, via, form, AuthStyle::InParams);
  }
  // Read once into a local, because another thread may store a style between the test and the use.
  if (const AuthStyle known = style; known != AuthStyle::AutoDetect) {
    return Post(ctx, via, form, known);
  }
  Result<Token> inHeader = Post(ctx, via, form, AuthStyle::InHeader);
  if (inHeader.Ok()) {
    style = AuthStyle::InHeader;
  }
  // A success ends here, and so does a failure without a verdict from the server, which says
  // nothing about where credentials belong.
  if (RefusalOf(inHeader) == nullptr) {
    return inHeader;
  }
  Result<Token> inParams = Post(ctx, via, form, AuthStyle::InParams);
  if (inParams.Ok()) {
    style = AuthStyle::InParams;
  }
  // If the form is the wrong place for the credentials, the first answer tells what is amiss.
  const Refusal* refusal = RefusalOf(inParams);
  // If the header brings "invalid_grant" and the form "invalid_client", the first is returned.
  // When both are refused `style` stays undecided, and the next call begins with the header again.
  return refusal != nullptr && refusal->Code == "invalid_client" ? inHeader : inParams;
}

Result<Token> Client::Post(const Context& ctx, const http::Client& via, url::Values form, AuthStyle where) const {
  http::Request request = TRY(http::NewRequest(ctx, "POST", config.TokenURL));
  // Collected before the client's own parameters join the form; the secret is added by hand, and
  // the id remains readable in errors.
  std::vector<std::string> secrets = SecretsOf(form);
  secrets.push_back(config.ClientSecret);
  if (where == AuthStyle::InHeader) {
    // Escaping comes before the pair is joined, so a colon within the id cannot be taken for the
    // separator.
    request.SetBasicAuth(url::QueryEscape(config.ClientID), url::QueryEscape(config.ClientSecret));
    // The encoded pair counts as a secret too, as it can be turned back into the client's secret.
    secrets.emplace_back(text::Cut(request.Header.Get("Authorization"), " ").After);
  } else {
    SetUnlessEmpty(form, "client_id", config.ClientID);
    SetUnlessEmpty(form, "client_secret", config.ClientSecret);
  }
  request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  request.SetBody(form.Encode());
  return FetchToken(via, std::move(request), clock, secrets);
}

http::Client Client::Authorized(http::Client via, Token token) const {
  // Shared, so that copies of the returned client use one token and one lock. `via` is copied here
  // and moved only afterwards.
  auto source = std::make_shared<TokenSource>(*this, via, std::move(token));
  // Redirects are left to `via`, which knows where credentials may go. Here each would be given the token anew.
  auto send = [source, via = std::move(via)](http::Request request) -> Result<http::Response> {
    const Token current = TRY(source->Token(request.Context));
    request.Header.Set("Authorization", current.Authorization());
    Result<http::Response> response = via.Do(std::move(request));
    if (const auto* failure = response.Ok() ? nullptr : response.Err().Payload<http::RequestError>()) {
      return failure->Err;  // The outer client names the request again.
    }
    return response;
  };
  return {.Transport = http::RoundTripperFunc(std::move(send)), .FollowRedirects = false};
}

Result<Token> TokenSource::Token(const Context& ctx) {
  // Held during the request itself. Those who wait find the new token valid and send nothing;
  // `ctx` limits their wait.
  const auto lock = TRY(mutex.Lock(ctx));
  // On failure `TRY` returns before the assignment, so the old refresh token is there for another
  // attempt.
  current = TRY(client.Renew(ctx, via, current));
  return current;
}

}  // namespace lumeris::oauth2
