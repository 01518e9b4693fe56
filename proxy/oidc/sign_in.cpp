/*
 * Signs browsers in by OpenID Connect and supplies the access token for their calls. A request
 * without a usable session is sent to the sign-on server by RedirectLoginUrl, which stores an
 * unfinished entry under a new id and puts that id in a cookie. Callback finds this entry again,
 * exchanges the code for a token and puts a finished entry in its place. From then on Authenticate
 * verifies the identity token on each request and renews the tokens when that check fails. Entries
 * are immutable, so every step swaps one for another in the shared SessionCache.
 */
#include "proxy/oidc/sign_in.h"

#include "base/crypto/random.h"
#include "base/errors/guard.h"
#include "base/http/cookie.h"
#include "base/http/reply.h"
#include "base/oauth2/client.h"
#include "base/text/strings.h"
#include "proxy/answers/answers.h"
#include "proxy/answers/defined_error.h"

namespace lumeris::oidc {
namespace {

using answers::ErrorID;
using linelog::Level;

constexpr std::string_view CookieName = "lumeris_api_session";
constexpr std::string_view ContextPath = "/api-proxy";  ///< Of this proxy at the gateway.
constexpr std::string_view ReturnParameter = "lumeris_redirect_url";
constexpr std::string_view IncorrectProcedure = "it may have been called by an incorrect procedure";
constexpr size_t MaxUserInfoSize = size_t{64} << 20;

// Lax lets the cookie come along when the sign-on server sends the browser back by a top-level
// GET; with Strict, Callback would not see it. The path limits it to addresses under this proxy.
http::Cookie NewSessionCookie(std::string id) {
  return {.Name = std::string(CookieName),
          .Value = std::move(id),
          .Path = std::string(ContextPath),
          .HttpOnly = true,
          .Secure = true,
          .SameSite = http::SameSite::Lax};
}

void SetSessionCookie(http::ResponseWriter& writer, std::string id) {
  http::SetCookie(writer.Header(), NewSessionCookie(std::move(id)));
}

// A browser drops a cookie only if name and path match the one it holds, so this starts from the
// same function that made it.
void DeleteSessionCookie(http::ResponseWriter& writer) {
  http::Cookie cookie = NewSessionCookie("");
  cookie.MaxAge = -1;
  http::SetCookie(writer.Header(), cookie);
}

Result<std::string> GetSessionId(const http::Request& request) {
  const std::optional<std::string_view> id = http::FindCookie(request.Header, CookieName);
  if (!id) {
    return answers::Get(ErrorID::SessionNotExistError, {"http: named cookie not present"});
  }
  return std::string(*id);
}

}  // namespace

SignIn::SignIn(Settings settings, http::Sender transport, const linelog::LineWriter& log, tasks::Clock& clock)
    : settings(std::move(settings)),
      client{.Transport = std::move(transport)},
      log(log),
      clock(clock),
      sessions(clock) {}

// Returns nothing exactly when an answer has been written: a redirect to sign in, or a 401.
std::optional<std::string> SignIn::Authenticate(http::ResponseWriter& writer, const http::Request& request) {
  const EntryPtr entry = GetSessionCache(request);
  if (!entry) {
    RedirectLoginUrl(writer, request);
    return std::nullopt;
  }
  EntryPtr current = entry;
  if (const Result<> verified = VerifyAccessToken(request.Context, *entry); !verified) {
    // Only a failed check of the identity token, such as expiry, is worth a renewal. Other errors,
    // such as a failed discovery or a wrong nonce, end the session.
    if (verified.Err().As<answers::DefinedError>()->ID != ErrorID::AccessTokenVerifyError) {
      log.Write(Level::Error, verified.Err().Text());
      sessions.Remove(entry);
      answers::ErrorResponse(log, writer, request, http::StatusUnauthorized, verified.Err());
      return std::nullopt;
    }
    const Result<EntryPtr> renewed = Renew(request.Context, entry);
    if (!renewed) {
      const std::string failure = text::Format("Failed to refresh access token: %s", renewed.Err());
      answers::AbortIfGone(log, request.Context, failure);
      log.Write(Level::Error, failure);
      RedirectLoginUrl(writer, request);
      return std::nullopt;
    }
    current = *renewed;
  }
  // Without a renewal the entry takes its own place, which restarts its lifetime. After one, the
  // renewal task has already stored the successor, so `entry` is no longer found and this changes
  // nothing.
  sessions.Replace(entry, current);
  SetSessionCookie(writer, current->Session.SessionId);
  return current->Token->AccessToken;
}

EntryPtr SignIn::GetSessionCache(const http::Request& request) {
  // A missing cookie and an empty one are treated alike.
  const std::string id = GetSessionId(request).Or("");
  if (id.empty()) {
    log.Write(Level::Info, "The session has not started. ");
    return nullptr;
  }
  EntryPtr entry = sessions.Find(id);
  // The browser has begun to sign in but calls an API instead of coming back. The attempt is
  // dropped and the caller starts a new one. Removal by pointer spares a session that Callback has
  // finished in the meantime.
  if (entry && !entry->Token) {
    log.Write(Level::Info, "Token information does not exist in the cache. ");
    sessions.Remove(entry);
    return nullptr;
  }
  return entry;
}

void SignIn::RedirectLoginUrl(http::ResponseWriter& writer, const http::Request& request) {
  log.Write(Level::Info, "Redirect to login screen due to lack of credentials(OIDC flow)");
  // The values fill SessionId, State and Nonce in that order. The state ties the callback to this
  // attempt, and the nonce ties the identity token to it.
  const LumerisSession session{crypto::NewUuid(), crypto::NewUuid(), crypto::NewUuid()};
  // Escaping keeps the wanted address in one parameter: "/v1/a/1/b?x=1&y=2" would otherwise lose
  // "&y=2" to the callback's own query.
  std::string callback = text::Concat(CreateBaseUrl(), answers::CallbackPath, "?", ReturnParameter, "=",
                                      url::QueryEscape(request.RequestURI));
  const std::string target =
      ClientFor(callback).AuthCodeURL(session.State, {{"nonce", session.Nonce}, {"scope", settings.Scopes}});
  // The callback address is stored because the code exchange must name the same one again.
  sessions.Add(std::make_shared<const LumerisEntry>(session, std::move(callback)));
  SetSessionCookie(writer, session.SessionId);
  http::Redirect(writer, request, target, http::StatusTemporaryRedirect);
}

Result<> SignIn::Callback(http::ResponseWriter& writer, const http::Request& request) {
  const std::string id = TRY(GetSessionId(request));
  const EntryPtr entry = sessions.Find(id);
  if (!entry) {
    return errors::New("Cache data does not exist.");
  }
  const url::Values query = request.URL.Query();
  // The state is compared before the code is used, so a callback that does not belong to this
  // browser's attempt costs no exchange.
  if (query.Get("state") != entry->Session.State) {
    return answers::Get(ErrorID::InvalidOperationError, {IncorrectProcedure});
  }
  Result<oauth2::Token> token = ClientFor(entry->RedirectURL).Exchange(request.Context, client, query.Get("code"));
  if (!token) {
    const std::string failure = text::Format("Exchange function failed: %s", token.Err());
    answers::AbortIfGone(log, request.Context, failure);
    log.Write(Level::Error, failure);
    return answers::Get(ErrorID::AccessTokenFetchError, {token.Err()});
  }
  EntryPtr signedIn = std::make_shared<const LumerisEntry>(entry->Session, entry->RedirectURL, *std::move(token));
  // The new token is verified before it enters the cache; on failure the entry stays unfinished.
  TRY(VerifyAccessToken(request.Context, *signedIn));
  // Does nothing if the attempt was removed during the exchange. The browser is redirected all the
  // same, and its next request starts a new sign-in.
  sessions.Replace(entry, std::move(signedIn));
  SetSessionCookie(writer, id);
  // The parameter holds a path and query without the gateway's prefix, so "/v1/a/1/b" returns as
  // the product's address followed by "/api-proxy/v1/a/1/b".
  http::Redirect(writer, request, text::Concat(CreateBaseUrl(), query.Get(ReturnParameter)),
                 http::StatusTemporaryRedirect);
  return {};
}

// Works without a session too: the cookie is deleted and the browser redirected in either case.
// Removal by id also catches an entry that a renewal has just put in place.
void SignIn::Logout(http::ResponseWriter& writer, const http::Request& request) {
  if (const Result<std::string> id = GetSessionId(request)) {
    sessions.Remove(*id);
  }
  DeleteSessionCookie(writer);
  http::Redirect(writer, request, settings.LogoutURI, http::StatusTemporaryRedirect);
}

std::string SignIn::CreateBaseUrl() const {
  return text::Concat(settings.ProductURL, ContextPath);
}

oauth2::Client SignIn::ClientFor(std::string redirectURL) const {
  return {{.ClientID = settings.ClientID,
           .ClientSecret = settings.ClientSecret,
           .AuthURL = settings.AuthorizationURI,
           .TokenURL = settings.TokenURI,
           .Style = oauth2::AuthStyle::InParams,
           .RedirectURL = std::move(redirectURL)},
          clock};
}

// Checks the identity token, not the access token itself. The error's ID matters to Authenticate:
// AccessTokenVerifyError leads to a renewal, any other ends the session.
Result<> SignIn::VerifyAccessToken(const Context& ctx, const LumerisEntry& entry) const {
  const auto failWith = [&](ErrorID id, std::string_view line, std::string_view reason) {
    const std::string failure = text::Concat(line, reason);
    answers::AbortIfGone(log, ctx, failure);
    log.Write(Level::Error, failure);
    return answers::Get(id, {reason});
  };
  const Provider provider =
      TRY_OR(Discover(ctx, client, settings.IssuerURI),
             failWith(ErrorID::InvalidOperationError, "Provider discovery failed: ", error.Text()));
  const std::string_view token = entry.Token->IDToken();
  if (token.empty()) {
    return failWith(ErrorID::InvalidOperationError, "", "Extra function failed.");
  }
  const json::Value claims =
      TRY_OR(VerifyIdentityToken(ctx, client, provider, keys, settings.ClientID, clock.Now(), token),
             failWith(ErrorID::AccessTokenVerifyError, "Verify function failed: ", error.Text()));
  // A validly signed token could stem from another sign-in, so its nonce must be the one created
  // for this session.
  if (claims["nonce"].AsString() != entry.Session.Nonce) {
    return failWith(ErrorID::InvalidOperationError, "", IncorrectProcedure);
  }
  return {};
}

// All requests that hold the same entry share its Renewal: the first starts the task, and each
// waits for the one outcome under its own context.
Result<EntryPtr> SignIn::Renew(const Context& ctx, const EntryPtr& entry) {
  Renewal& renewal = *entry->TokenRenewal;
  std::call_once(renewal.Started, [&] {
    // The task runs under its own context, so the request that started it may end without
    // cancelling it for the others. Its copy of `entry` keeps `renewal` alive.
    const bool runs = renewals.Start([this, entry, &renewal](const Context& ctx) {
      const Result<> guarded = errors::Guard([&] { renewal.Successor = RefreshToken(ctx, *entry); });
      // The cache is changed before Done is set, so those who wait find the successor already
      // stored. If the refresh produced nothing, Successor is still an error and the session is
      // removed.
      renewal.Successor ? sessions.Replace(entry, *renewal.Successor) : sessions.Remove(entry);
      renewal.Done.Set();
      return guarded;
    });
    // A task that was not started will not set the signal, so it is set here. Successor then still
    // holds its initial ErrCanceled.
    if (!runs) {
      renewal.Done.Set();
    }
  });
  TRY(renewal.Done.Wait(ctx));
  return renewal.Successor;
}

Result<EntryPtr> SignIn::RefreshToken(const Context& ctx, const LumerisEntry& entry) const {
  const auto failWith = [this](std::string_view line, std::string_view reason) {
    log.Print(Level::Error, "%s: %s", line, reason);
    return answers::Get(ErrorID::InvalidOperationError, {reason});
  };
  oauth2::Token token = TRY_OR(ClientFor(entry.RedirectURL).Renew(ctx, client, *entry.Token),
                               failWith("User info request failed", error.Text()));

  // The limit applies to the user info request and not to the renewal before it.
  const CancelScope limited = ctx.WithTimeout(oauth2::RequestTimeout);
  http::Request request = TRY_OR(http::NewRequest(limited, "GET", settings.UserInfoURI),
                                 failWith("User info request failed", error.Text()));
  request.Header.Set("Authorization", token.Authorization());
  const http::Response response =
      TRY_OR(client.Do(std::move(request)), failWith("User info request failed", error.Text()));
  // The content is not used; the new access token only has to be accepted, which the status below
  // shows.
  TRY_OR(io::ReadAll(*response.Body, MaxUserInfoSize), failWith("Reading the user info failed", error.Text()));
  if (response.StatusCode != http::StatusOK) {
    return failWith("Unexpected status of the user info",
                    text::Format("the status is %d, not 200", response.StatusCode));
  }
  // The session keeps its id, state and nonce, so the browser's cookie stays valid and later
  // checks compare with the same nonce.
  return std::make_shared<const LumerisEntry>(entry.Session, entry.RedirectURL, std::move(token));
}

}  // namespace lumeris::oidc
