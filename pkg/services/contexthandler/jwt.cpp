#include "pkg/services/contexthandler/jwt.h"

#include "base/text/strings.h"
#include "pkg/login/errors.h"
#include "pkg/login/external_role.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/login/login.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {
namespace {

constexpr std::string_view InvalidJWT = "Invalid JWT";
constexpr std::string_view TokenParameter = "auth_token";

bool Refuse(const models::ReqContext& c, const std::optional<Error>& error = {}) {
  c.JsonApiErr(http::StatusUnauthorized, InvalidJWT, error);
  return true;
}

/// "" when no claim is named, or it is no text.
std::string TextClaim(const models::JWTClaims& claims, std::string_view name) {
  return std::string(name.empty() ? "" : claims[name].AsString().value_or(""));
}

/// So that no handler sees the token, or hands it on to a data source.
void StripSensitiveParam(http::Request& request, url::Values query) {
  if (query.Has(TokenParameter)) {
    query.Del(TokenParameter);
    request.URL.RawQuery = query.Encode();
    request.RequestURI = request.URL.RequestURI();
  }
}

}  // namespace

JWTMethod::JWTMethod(const Services& services) : services(services) {
  if (!services.Cfg.JWTAuthRoleAttributePath.empty()) {
    rolePath = jmespath::Expression::Compile(services.Cfg.JWTAuthRoleAttributePath);
  }
}

bool JWTMethod::Identify(models::ReqContext& c, int64_t orgID) {
  const std::optional<std::string> token = TakeToken(c);
  if (!token) {
    return false;
  }
  const Result<models::JWTClaims> claims = services.JWT.Verify(c.Ctx(), *token);
  if (!claims) {
    c.Logger.Debug("Failed to verify JWT", "error", claims.Err());
    return Refuse(c, claims.Err());
  }
  c.Req().Context = WithAuthHTTPHeader(c.Ctx(), services.Cfg.JWTAuthHeaderName);
  models::ExternalUserInfo user{.AuthModule = std::string(models::AuthModuleJWT),
                                .AuthId = TextClaim(*claims, "sub"),
                                .Email = TextClaim(*claims, services.Cfg.JWTAuthEmailClaim),
                                .Login = TextClaim(*claims, services.Cfg.JWTAuthUsernameClaim),
                                .Name = TextClaim(*claims, "name")};
  if (user.AuthId.empty()) {
    c.Logger.Warn("Got a JWT without the mandatory 'sub' claim");
    return Refuse(c);
  }
  if (!AssignRole(c, *claims, user)) {
    c.Logger.Debug("Extracted Role is invalid");
    c.JsonApiErr(http::StatusForbidden, "Invalid Role");
    return true;
  }
  if (user.Login.empty() && user.Email.empty()) {
    c.Logger.Debug("Failed to get an authentication claim from JWT");
    return Refuse(c);
  }
  if (const Result<> stored = services.Cfg.JWTAuthAutoSignUp ? Upsert(c, user) : Result<>(); !stored) {
    if (c.AnswerIfClientLeft(stored.Err())) {
      return true;
    }
    c.Logger.Error("Failed to upsert JWT user", "error", stored.Err());
    return false;
  }
  SignInAs(c, user, orgID);
  return true;
}

std::optional<std::string> JWTMethod::TakeToken(models::ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  if (!cfg.JWTAuthEnabled || cfg.JWTAuthHeaderName.empty()) {
    return std::nullopt;
  }
  const url::Values query = cfg.JWTAuthURLLogin ? c.Req().URL.Query() : url::Values();
  const std::string_view field = c.Req().Header.Get(cfg.JWTAuthHeaderName);
  const std::string_view given = field.empty() ? query.Get(TokenParameter) : field;
  if (given.empty()) {
    return std::nullopt;
  }
  StripSensitiveParam(c.Req(), query);
  const std::string_view token = text::TrimPrefix(given, "Bearer ");
  // That field also carries API keys and passwords.
  if (cfg.JWTAuthHeaderName == "Authorization" && text::Count(token, ".") != 2) {
    return std::nullopt;
  }
  return std::string(token);
}

bool JWTMethod::AssignRole(const models::ReqContext& c, const models::JWTClaims& claims,
                           models::ExternalUserInfo& user) const {
  const Result<json::Value> found = SearchClaimsForRole(claims);
  if (!found) {
    c.Logger.Debug("Failed to extract a role from the JWT", "error", found.Err());
  }
  const std::string_view claimed = found ? found->AsString().value_or("") : "";
  const bool isServerAdmin = claimed == login::ClaimedZephrinAdmin;
  const roletype::RoleType role = isServerAdmin ? roletype::RoleAdmin : roletype::RoleType(claimed);
  if (!role.IsValid()) {
    return !services.Cfg.JWTAuthRoleAttributeStrict;
  }
  user.OrgRoles[login::OrgOfExternalRole(services.Cfg, role, c.Logger)] = role;
  if (services.Cfg.JWTAuthAllowAssignZephrinAdmin) {
    user.IsZephrinAdmin = isServerAdmin;
  }
  return true;
}

Result<json::Value> JWTMethod::SearchClaimsForRole(const models::JWTClaims& claims) const {
  if (!rolePath) {
    return json::Value();
  }
  return TRY_OR(rolePath->Ok() ? (*rolePath)->Search(claims) : rolePath->Err(),
                errors::Format("failed to search claims with provided path: %q: %w",
                               services.Cfg.JWTAuthRoleAttributePath, error));
}

Result<> JWTMethod::Upsert(const models::ReqContext& c, const models::ExternalUserInfo& user) const {
  return services.Login
      .UpsertUser(c.Ctx(), {.ReqContext = &c,
                            .ExternalUser = user,
                            .UserLookupParams = {.Email = user.Email, .Login = user.Login},
                            .SignupAllowed = true})
      .Status();
}

Result<user::SignedInUser> JWTMethod::FindCaller(const Context& ctx, const models::ExternalUserInfo& user,
                                                 int64_t orgID) const {
  // The caches of signed-in users know them only by id.
  user::SignedInUser caller = TRY(services.Users.GetSignedInUser(
      ctx, {.Login = user.Login, .Email = user.Login.empty() ? user.Email : "", .OrgId = orgID}));
  // Not by the login alone: whoever has taken that could get a new password at his own address.
  if (!services.Cfg.JWTAuthAutoSignUp && !user.Email.empty() && caller.IsRealUser() && !caller.IsDisabled) {
    TRY(services.AuthInfo.TakeOverSelfNamed(ctx, caller.UserID, user.Email));
  }
  return caller;
}

void JWTMethod::SignInAs(models::ReqContext& c, const models::ExternalUserInfo& user, int64_t orgID) const {
  Result<user::SignedInUser> caller = FindCaller(c.Ctx(), user, orgID);
  if (caller.Is(user::ErrUserNotFound)) {
    c.Logger.Debug("Failed to find user using JWT claims", "email_claim", user.Email, "username_claim", user.Login);
    c.JsonApiErr(http::StatusUnauthorized, "User not found", login::ErrInvalidCredentials);
  } else if (!caller) {
    if (!c.AnswerIfClientLeft(caller.Err())) {
      c.Logger.Error("Failed to get signed in user", "error", caller.Err());
      Refuse(c, caller.Err());
    }
  } else if (caller->IsDisabled) {
    c.Logger.Warn("User is disabled", "user", caller->Login);
    Refuse(c);
  } else {
    c.User() = std::move(*caller);
    c.Req().Context = c.Ctx().With(TokenEmailKey, user.Email);
    c.IsSignedIn = true;
  }
}

}  // namespace lumeris::contexthandler
