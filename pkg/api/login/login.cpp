/*
 * Serves the login page, the password login, the sign-out and a small check of whether the caller
 * is signed in. A login runs from the bound request through the authenticator to the session that
 * SignIn opens, and the hooks then hear how it went. The page either renders, starts an OAuth
 * login or sends a signed-in user on. Page and password login share the redirect_to cookie, which
 * holds where the visitor wanted to go: it is validated, used once and deleted. Signing out ends
 * the session on the server before it clears the cookie.
 */
#include "pkg/api/login/login.h"

#include "pkg/api/index/index_page.h"
#include "pkg/api/login/sign_in.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/login/authenticator.h"
#include "pkg/login/errors.h"
#include "pkg/login/social/social.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/logger.h"
#include "pkg/models/errors.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/provider.h"

namespace lumeris::api {
namespace {

constexpr std::string_view SAMLSection = "auth.saml";

/// The one answer to every refusal, so that it tells nothing about the account.
constexpr std::string_view InvalidUsernameOrPassword = "Invalid username or password";

struct LoginCommand {
  std::string User;
  std::string Password;
  bool Remember = false;  ///< Has no effect.
};
// A user or password that is missing or empty fails the binding, and the login is answered with
// 400 before any password is checked.
DESCRIBE(LoginCommand, FIELD(User, .json = "user", .binding = "Required"),
         FIELD(Password, .json = "password", .binding = "Required"), FIELD(Remember, .json = "remember"));

// Anonymous visitors pass as well. If the identity could not be determined because something
// failed, the answer is 500 and not 401, so a client does not take a fault of the server for the
// end of its session.
response::Response LoginAPIPing(models::ReqContext& c) {
  if (!c.IsSignedIn && !c.IsAnonymous) {
    return c.IdentityFailure
               ? response::Error(http::StatusInternalServerError, "Internal Server Error", c.IdentityFailure)
               : response::Error(http::StatusUnauthorized, "Unauthorized");
  }
  return response::JSON(http::StatusOK, R"("Logged in")");
}

}  // namespace

// Gives, for example, {"okta":{"name":"Work","icon":"key"}}. Name and icon are all that is copied,
// because the result ends up in the page.
json::Value OAuthProviders(const social::Service& social) {
  json::Value providers = json::Value::Object();
  for (const auto& [key, provider] : social.GetOAuthInfoProviders()) {
    providers.Set(key, json::Value::Object({{"name", provider.Name}, {"icon", provider.Icon}}));
  }
  return providers;
}

void LoginAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  // The quota runs before the handlers, for the login and for the ping. Signing out and the login
  // page do without it, so both still work when the limit is reached.
  const web::Handler sessionQuota = middleware::Quota(services.Quotas)("session");
  routes.Get("/logout", routing::Wrap(this, &LoginAPI::Logout));
  routes.Post("/login", sessionQuota, routing::Wrap(this, &LoginAPI::LoginPost));
  routes.Get("/login", routing::Wrap(this, &LoginAPI::LoginView));
  routes.Get("/api/login/ping", sessionQuota, LoginAPIPing);
}

// The order of the steps decides the outcome: the request to skip automatic login comes first,
// then the error of a failed login, then automatic login, and only then whether the visitor is
// signed in. Each step that answers must return, as the last line renders the page.
void LoginAPI::LoginView(models::ReqContext& c) const {
  dtos::IndexViewData page =
      TRY_OR(services.IndexPage.SetIndexViewData(c),
             c.Handle(services.Cfg, http::StatusInternalServerError, "Failed to get settings", error));
  page.IsLoginPage = true;
  // The parameter needs no value. The page rendered here goes without the login settings, which
  // are added further down.
  if (c.Req().URL.Query().Has("disableAutoLogin")) {
    c.Logger.Debug("Auto login manually disabled");
    IndexPage::Render(c, http::StatusOK, page);
    return;
  }

  AddLoginSettings(page.Settings);
  if (const auto loginError = services.SignIn.TryGetEncryptedCookie(c, LoginErrorCookieName)) {
    // No automatic login now: the one that has just failed would fail again, and again.
    cookies::DeleteCookie(c.Resp(), LoginErrorCookieName, services.SignIn.CookieOptionsFromCfg());
    page.Settings.LoginError = *loginError;
    IndexPage::Render(c, http::StatusOK, page);
    return;
  }
  if (TryOAuthAutoLogin(c)) {
    return;
  }
  if (c.IsSignedIn) {
    RedirectSignedInUser(c);
    return;
  }
  IndexPage::Render(c, http::StatusOK, page);
}

void LoginAPI::AddLoginSettings(dtos::FrontendSettings& settings) const {
  settings.OAuth = OAuthProviders(services.Social);
  settings.SamlEnabled = IsSAMLEnabled();
  settings.SamlName = services.Settings.KeyValue(SAMLSection, "name").MustString("SAML");
}

// True means that the redirect has been written already, so the caller must not answer again.
bool LoginAPI::TryOAuthAutoLogin(const models::ReqContext& c) const {
  if (!services.Cfg.OAuthAutoLogin) {
    return false;
  }
  const social::OAuthInfos& providers = services.Social.GetOAuthInfoProviders();
  if (providers.size() != 1) {
    c.Logger.Warn("Skipping OAuth auto login because multiple OAuth providers are configured");
    return false;
  }
  // There is exactly one provider here, which makes begin() valid. With the sub-path /console and
  // the key okta the target is /console/login/okta.
  const std::string target = services.Cfg.AppSubURL + "/login/" + providers.begin()->first;
  c.Logger.Info("OAuth auto login enabled. Redirecting to " + target);
  c.Redirect(target, http::StatusTemporaryRedirect);
  return true;
}

void LoginAPI::RedirectSignedInUser(models::ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  // With a session, the proxy has to vouch for the user on this page only. Who came with a key or a service account's
  // token gets none: it would go on working when that is revoked or has expired. Who has a session needs no second one,
  // which could survive when all of the user's sessions are ended just then.
  if (cfg.AuthProxyEnabled && cfg.AuthProxyEnableLoginToken && c.IsRealUser() && !c.IsRenderCall && !c.UserToken) {
    // The password hash goes along because LoginUserWithUser refuses a user whose password has
    // changed in the meantime.
    const user::User caller{.ID = c.UserID, .Email = c.Email, .Login = c.Login, .Password = c.PasswordHash};
    TRY_OR(services.SignIn.LoginUserWithUser(caller, c),
           c.Handle(cfg, http::StatusInternalServerError, "Failed to sign in user", error));
  }
  std::string target = cfg.AppSubURL + "/";
  // The cookie is deleted whether its target was accepted or not, so an old target does not turn
  // up at a later login. Without an acceptable one the user lands on the start page below the
  // sub-path.
  if (const std::string redirectTo = c.GetCookie(RedirectToCookieName); !redirectTo.empty()) {
    if (services.SignIn.ValidateRedirectTo(redirectTo)) {
      target = redirectTo;
    } else {
      c.Logger.Debug("Ignored invalid redirect_to cookie value", "redirect_to", middleware::WithoutSecrets(redirectTo));
    }
    cookies::DeleteCookie(c.Resp(), RedirectToCookieName, services.SignIn.CookieOptionsFromCfg());
  }
  c.Redirect(target);
}

response::Response LoginAPI::LoginPost(models::ReqContext& c) const {
  // A body that cannot be read returns here, so the hooks do not hear of it.
  const LoginCommand command = TRY(request::Bound<LoginCommand>(c, "bad login data"));
  models::LoginInfo attempt{.LoginUsername = command.User};
  response::NormalResponse answer = LoginWithPassword(c, command.Password, attempt);

  attempt.HTTPStatus = answer.Status();
  // A disabled login form is answered without an underlying error. The check keeps the error that
  // LoginWithPassword has noted itself in that case.
  if (answer.Err()) {
    attempt.Error = answer.Err();
  }
  // Runs for failed and successful attempts alike, once status, user and error are all filled in.
  services.Hooks.RunLoginHook(attempt, c);
  return answer;
}

// Each early return leaves in `attempt` what was known by then: a wrong password leaves no user,
// while a session that could not be opened leaves the user set.
response::NormalResponse LoginAPI::LoginWithPassword(models::ReqContext& c, const std::string& password,
                                                     models::LoginInfo& attempt) const {
  if (services.Cfg.DisableLoginForm) {
    attempt.Error = errors::New("Login is disabled");
    return response::Error(http::StatusUnauthorized, attempt.Error->Text());
  }
  const login::Authentication outcome = services.Authenticator.AuthenticateUser(
      c.Ctx(),
      {.ReqContext = &c, .Username = attempt.LoginUsername, .Password = password, .IpAddress = c.Req().RemoteAddr});
  // Noted before the outcome is checked, so that the hooks get the module of a failed attempt too,
  // if there is one.
  attempt.AuthModule = outcome.AuthModule;
  // The caller gets the common refusal, so the log is where a disabled account can be told from a
  // wrong password.
  if (outcome.User.Is(login::ErrUserDisabled)) {
    c.Logger.Warn("User is disabled", "user", attempt.LoginUsername);
  }
  // The causes listed differ in the error kept for the hooks and the log, but not in status or
  // text. A cause that is not listed gets the general message.
  attempt.User = TRY_OR(outcome.User, response::For(error, "Error while trying to authenticate user",
                                                    {{login::ErrInvalidCredentials, 401, InvalidUsernameOrPassword},
                                                     {login::ErrTooManyLoginAttempts, 401, InvalidUsernameOrPassword},
                                                     {login::ErrUserDisabled, 401, InvalidUsernameOrPassword},
                                                     {user::ErrUserNotFound, 401, InvalidUsernameOrPassword}}));
  // This can refuse even after the right password, namely when the password was changed between
  // the check and the opening of the session.
  TRY_OR(services.SignIn.LoginUserWithUser(*attempt.User, c),
         response::For(error, "Error while signing in user",
                       {{login::ErrInvalidCredentials, 401, InvalidUsernameOrPassword}}));

  json::Value body = json::Value::Object({{"message", "Logged in"}});
  // The login is answered with JSON, so the target goes into the body as redirectUrl and the
  // client has to go there itself.
  if (const std::string redirectTo = c.GetCookie(RedirectToCookieName); !redirectTo.empty()) {
    if (services.SignIn.ValidateRedirectTo(redirectTo)) {
      body.Set("redirectUrl", redirectTo);
    } else {
      c.Logger.Info("Ignored invalid redirect_to cookie value.", "url", middleware::WithoutSecrets(redirectTo));
    }
    cookies::DeleteCookie(c.Resp(), RedirectToCookieName, services.SignIn.CookieOptionsFromCfg());
  }
  // Reached only when the session is open, so refused logins are not counted.
  services.Metrics.ApiLoginPost.Inc();
  return response::JSON(http::StatusOK, body);
}

void LoginAPI::Logout(models::ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  // Nothing is revoked on this path: the session is still valid when the browser arrives at
  // /logout/saml.
  if (NeedsSAMLSingleLogout(c)) {
    c.Redirect(cfg.AppSubURL + "/logout/saml");
    return;
  }
  // A token that is unknown or invalid leaves nothing to end and is no error here. Other failures
  // are logged, and the sign-out goes on so that the browser loses its cookie in any case.
  if (const Result<> revoked = RevokeSession(c);
      !revoked && !revoked.Is(models::ErrUserTokenNotFound) && !revoked.Is(models::ErrInvalidSessionToken)) {
    c.Logger.Error("failed to revoke auth token", "error", revoked.Err());
  }
  // Should the session have survived, it must not be rotated into a new cookie.
  c.UserToken.reset();
  // An empty value with no lifetime makes the browser drop the cookie.
  cookies::WriteSessionCookie(c, cfg, "", 0s);

  if (!cfg.SignoutRedirectUrl.empty()) {
    c.Redirect(cfg.SignoutRedirectUrl);
    return;
  }
  c.Logger.Info("Successful Logout", "User", c.Email);
  c.Redirect(cfg.AppSubURL + "/login");
}

Result<> LoginAPI::RevokeSession(const models::ReqContext& c) const {
  // Who closes the browser right afterwards has signed out, too.
  const Context ctx = c.Ctx().Detached();
  // Set when the caller was recognised by the session itself, which saves the lookup. Otherwise
  // the cookie is looked up, as it may hold a session even though something else identified the
  // caller.
  if (c.UserToken) {
    return services.AuthTokens.RevokeToken(ctx, *c.UserToken, /*soft=*/false);
  }
  const std::string& cookieName = services.Cfg.LoginCookieName;
  const std::string cookie = cookieName.empty() ? "" : c.GetCookie(cookieName);
  // Without a cookie there is no session to end, which counts as success.
  if (cookie.empty()) {
    return {};
  }
  return services.AuthTokens.RevokeToken(ctx, TRY(services.AuthTokens.LookupToken(ctx, cookie)), /*soft=*/false);
}

bool LoginAPI::IsSAMLEnabled() const {
  return services.Settings.KeyValue(SAMLSection, "enabled").MustBool(false);
}

// Single logout has to be switched on, and the user's login must be linked to SAML. If the link
// cannot be read the answer is false, and the ordinary sign-out takes place.
bool LoginAPI::NeedsSAMLSingleLogout(const models::ReqContext& c) const {
  if (!IsSAMLEnabled() || !services.Settings.KeyValue(SAMLSection, "single_logout").MustBool(false)) {
    return false;
  }
  const Result<models::UserAuth> link = services.AuthInfo.GetAuthInfo(c.Ctx(), {.UserId = c.UserID});
  return link && link->AuthModule == models::AuthModuleSAML;
}

}  // namespace lumeris::api
