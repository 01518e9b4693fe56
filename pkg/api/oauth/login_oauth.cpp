/*
 * Signs users in through an OAuth provider, with one route for both the start and the provider's
 * callback. An Attempt is built for each request, and Run tells from the query whether the
 * provider refused, sent a code or hasn't been asked yet. Start leaves a hashed state and, with
 * PKCE, a verifier in cookies, which Callback and Redeem take back on the later request. Admit
 * then turns the provider's account into a local user with a session, while record collects the
 * outcome.
 */
#include "pkg/api/oauth/login_oauth.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/http/server.h"
#include "base/text/strings.h"
#include "pkg/api/login/sign_in.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/login/errors.h"
#include "pkg/login/external_role.h"
#include "pkg/login/social/connector.h"
#include "pkg/login/social/social.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/logger.h"
#include "pkg/models/req_context.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/login/login.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// These two cookies carry the flow from Start to the callback; Attempt itself doesn't outlive a
// request.
constexpr std::string_view OAuthStateCookieName = "oauth_state";
constexpr std::string_view OAuthPKCECookieName = "oauth_code_verifier";

constexpr std::string_view ExchangeFailed =
    "Failed to access to Nexmoor Vestrane.\n"
    "Check the following:\n"
    "- Make sure that Nexmoor Vestrane is running.\n"
    "- Make sure that Nexmoor Vestrane certificate is registered if certificate verification is enabled.";

// The 32 random bytes become 44 characters of the URL alphabet, padding included.
std::string GenStateString() {
  return crypto::Base64Encode(crypto::RandomBytes(32), crypto::Base64::Url);
}

// The verifier waits in the browser's cookie until the code is exchanged, while the challenge goes
// to the provider at the start. The provider can then check that both requests belong together.
struct PKCECode {
  std::string Verifier;
  std::string Challenge;
};

PKCECode GenPKCECode() {
  // 128 characters, the most that RFC 7636 allows.
  const std::string verifier = crypto::Base64Encode(crypto::RandomBytes(96), crypto::Base64::UrlUnpadded);
  // The digest is taken over the verifier's text, not over the random bytes behind it. Its 32
  // bytes make 43 characters without padding.
  return {verifier,
          crypto::Base64Encode(crypto::Digest(crypto::Algorithm::Sha256, verifier), crypto::Base64::UrlUnpadded)};
}

/// One request of the flow. Each way to its end answers the request; all but the start also tell the login hooks.
class Attempt {
 public:
  Attempt(const OAuthLoginAPI::Services& services, models::ReqContext& c)
      : services(services), c(c), name(web::Params(c.Req())[":name"]), record{.AuthModule = name} {}

  void Run() {
    // Has to be set before the later steps, since Start reads the PKCE switch from it and
    // HashStatecode the client secret.
    provider = services.Social.GetOAuthInfoProvider(name);
    if (provider == nullptr) {
      return FailToLoginPage(errors::New("OAuth not enabled"));
    }
    connector = TRY_OR(services.Social.GetConnector(name),
                       FailToLoginPage(errors::Format("no OAuth with name %s configured", name)));
    // A refusal is looked for before the code, so a request that carries both is treated as
    // refused.
    if (const std::string refusal = c.Query("error"); !refusal.empty()) {
      const std::string description = c.Query("error_description");
      logger.Error("failed to login ", "error", refusal, "errorDesc", description);
      return FailToLoginPage(login::ErrProviderDeniedRequest, {"error", refusal, "errorDesc", description});
    }
    // With neither an error nor a code in the query, the request counts as the start of a login.
    if (const std::string code = c.Query("code"); !code.empty()) {
      return Callback(code);
    }
    Start();
  }

 private:
  void Start() {
    url::Values options{{"access_type", "online"}};
    if (provider->UsePKCE) {
      const PKCECode code = GenPKCECode();
      WriteCookie(OAuthPKCECookieName, code.Verifier);
      options.Set("code_challenge", code.Challenge);
      options.Set("code_challenge_method", "S256");
    }
    const std::string state = GenStateString();
    // The provider gets the plain state and the browser only its hash. Callback hashes the state
    // that comes back and compares the two.
    WriteCookie(OAuthStateCookieName, HashStatecode(state));
    if (!provider->HostedDomain.empty()) {
      options.Set("hd", provider->HostedDomain);
    }
    c.Redirect(connector->AuthCodeURL(state, std::move(options)));
  }

  void Callback(std::string_view code) {
    // Taking the cookie also tells the browser to drop it, so each saved state is meant for one
    // callback, whether that succeeds or not.
    const std::string cookieState = TakeCookie(OAuthStateCookieName);
    if (cookieState.empty()) {
      return FailWithPage("login.OAuthLogin(missing saved state)");
    }
    const std::string queryState = HashStatecode(c.Query("state"));
    logger.Info("state check", "queryState", queryState, "cookieState", cookieState);
    // The comparison takes the same time wherever the first difference lies, so timing doesn't
    // reveal how much of a guess was right.
    if (!crypto::ConstantTimeEqual(queryState, cookieState)) {
      return FailWithPage("login.OAuthLogin(state mismatch)");
    }
    const Result<http::Client> client = services.Social.GetOAuthHttpClient(name);
    if (!client) {
      c.Logger.Error("Failed to create OAuth http client", "error", client.Err());
      return FailWithPage(text::Format("login.OAuthLogin(%v)", client.Err()));
    }
    Redeem(*client, code);
  }

  void Redeem(const http::Client& client, std::string_view code) {
    // A code is good only once, so its exchange is not broken off when the browser leaves.
    const http::DetachedScope detached(c.Ctx());
    url::Values options;
    // Without PKCE, Start writes no verifier, and the option is then left out rather than sent
    // empty.
    if (const std::string verifier = TakeCookie(OAuthPKCECookieName); !verifier.empty()) {
      options.Set("code_verifier", verifier);
    }
    oauth2::Token token =
        TRY_OR(connector->Exchange(detached, client, code, options), FailWithPage(ExchangeFailed, error));
    // Replaces whatever type the provider named, before Authorized and UserInfo use the token.
    token.TokenType = "Bearer";
    logger.Debug("OAuthLogin: got token");

    // An error of the social package goes to the login page, where the user can read its text. Any
    // other failure gives an error page with status 500.
    const social::BasicUserInfo remote =
        TRY_OR(connector->UserInfo(detached, connector->Authorized(client, token), token),
               error.As<social::Error>() != nullptr
                   ? FailToLoginPage(error)
                   : FailWithPage(text::Format("login.OAuthLogin(get info from %s)", name), error));
    logger.Debug("OAuthLogin got user info", "userInfo", remote);
    // The session cookie is written inside Admit. Its refusals, from a missing e-mail to a failed
    // session, all lead back to the login page.
    TRY_OR(Admit(remote, token), FailToLoginPage(error));

    record.HTTPStatus = http::StatusOK;
    services.Hooks.RunLoginHook(record, c);
    services.Metrics.ApiLoginOauth.Inc();
    c.Redirect(TakeReturnAddress());
  }

  // The e-mail is checked before SyncUser, so that a refused account is neither created nor
  // updated. record is filled step by step: if SyncUser fails, the login hooks see the external
  // user but no new local one.
  Result<> Admit(const social::BasicUserInfo& remote, const oauth2::Token& token) {
    if (remote.Email.empty()) {
      return login::ErrNoEmail;
    }
    if (!connector->IsEmailAllowed(remote.Email)) {
      return login::ErrEmailNotAllowed;
    }
    record.ExternalUser = BuildExternalUserInfo(token, remote);
    record.User = TRY(SyncUser(record.ExternalUser));
    return services.SignIn.LoginUserWithUser(*record.User, c);
  }

  models::ExternalUserInfo BuildExternalUserInfo(const oauth2::Token& token,
                                                 const social::BasicUserInfo& remote) const {
    models::ExternalUserInfo external{.OAuthToken = token,
                                      .AuthModule = text::Concat(social::AuthModulePrefix, name),
                                      .AuthId = remote.Id,
                                      .Email = remote.Email,
                                      .Login = remote.Login,
                                      .Name = remote.Name,
                                      .Groups = remote.Groups,
                                      .IsZephrinAdmin = remote.IsZephrinAdmin};
    // Without a valid role, or when role sync is switched off, OrgRoles stays empty and no role is
    // passed on from the provider.
    if (remote.Role.IsValid() && !services.Cfg.OAuthSkipOrgRoleUpdateSync) {
      external.OrgRoles[login::OrgOfExternalRole(services.Cfg, remote.Role, logger)] = remote.Role;
    }
    return external;
  }

  Result<user::User> SyncUser(const models::ExternalUserInfo& external) const {
    models::UpsertUserCommand command{
        .ReqContext = &c, .ExternalUser = external, .SignupAllowed = connector->IsSignupAllowed()};
    // Unless this is switched on, the e-mail and login name aren't handed over as lookup
    // parameters.
    if (services.Cfg.OAuthAllowInsecureEmailLookup) {
      command.UserLookupParams = {.Email = external.Email, .Login = external.Login};
    }
    user::User user = TRY(services.Login.UpsertUser(c.Ctx(), command));
    // The flag is read from the user that UpsertUser returns, so a disabled account is refused
    // only after the upsert. The browser sees the general credentials error; the real reason is
    // only in the log.
    if (user.IsDisabled) {
      logger.Warn("User is disabled", "user", user.Login);
      return login::ErrInvalidCredentials;
    }
    return user;
  }

  std::string TakeReturnAddress() const {
    const std::string redirectTo = c.GetCookie(RedirectToCookieName);
    if (!redirectTo.empty()) {
      // The cookie comes from the browser, so its address is checked again before it is followed.
      // A missing or refused address leads to the console's root, such as "/console/".
      if (services.SignIn.ValidateRedirectTo(redirectTo)) {
        return TakeCookie(RedirectToCookieName);
      }
      c.Logger.Debug("Ignored invalid redirect_to cookie value", "redirect_to", middleware::WithoutSecrets(redirectTo));
    }
    return services.Cfg.AppSubURL + "/";
  }

  /// The cookie holds this in place of the state, so that nobody but the server can make a pair that fits.
  std::string HashStatecode(std::string_view state) const {
    // Both secrets go into the hash, so changing either one between the start and the callback
    // makes the states differ and the login has to be started again. Needs provider to be set.
    return crypto::Sha256Hex(text::Concat(state, services.Cfg.SecretKey, provider->ClientSecret));
  }

  void WriteCookie(std::string_view cookie, std::string_view value) const {
    cookies::WriteCookie(c.Resp(), cookie, value, services.Cfg.OAuthCookieMaxAge,
                         services.SignIn.CookieOptionsFromCfg());
  }

  // The deletion goes into the response while the value is read from the request, so their order
  // doesn't matter. It uses the same options as WriteCookie, because a browser removes a cookie
  // only when its path matches. Call it before the response is sent, since cookies travel in the
  // headers.
  std::string TakeCookie(std::string_view cookie) const {
    cookies::DeleteCookie(c.Resp(), cookie, services.SignIn.CookieOptionsFromCfg());
    return c.GetCookie(cookie);
  }

  // When no error is given, as with a missing or mismatched state, the title itself is recorded as
  // the error. The hooks run after the page has been handled and see the same status.
  void FailWithPage(std::string_view title, const std::optional<Error>& error = {}) {
    record.HTTPStatus = http::StatusInternalServerError;
    record.Error = error.value_or(errors::New(std::string(title)));
    c.Handle(services.Cfg, record.HTTPStatus, title, error);
    services.Hooks.RunLoginHook(record, c);
  }

  // The text of the error is what the user gets to read on the login page; the pairs go only to
  // the log.
  void FailToLoginPage(const Error& error, std::initializer_list<text::Arg> pairs = {}) {
    record.Error = error;
    services.SignIn.RedirectWithError(c, error, pairs);
    services.Hooks.RunLoginHook(record, c);
  }

  // Both references are borrowed, so an Attempt must not outlive the request it was built for.
  const OAuthLoginAPI::Services& services;
  models::ReqContext& c;
  const std::string name;
  const log::Logger logger = log::New("oauth");
  // Must stay below name, because members are initialized in the order of their declaration and
  // record copies its AuthModule from name.
  models::LoginInfo record;
  // Null until Run has looked them up; the steps after that rely on both being set.
  const social::OAuthInfo* provider = nullptr;
  const social::SocialConnector* connector = nullptr;
};

}  // namespace

void OAuthLoginAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  // The session quota is applied ahead of the handler, on the start as well as on the callback,
  // since both use this route. Attempt reads the provider's name from ":name".
  routes.Get("/login/:name", middleware::Quota(services.Quotas)("session"),
             routing::Wrap(this, &OAuthLoginAPI::OAuthLogin));
}

void OAuthLoginAPI::OAuthLogin(models::ReqContext& c) const {
  Attempt(services, c).Run();
}

}  // namespace lumeris::api
