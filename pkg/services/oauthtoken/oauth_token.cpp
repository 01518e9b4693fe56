#include "pkg/services/oauthtoken/oauth_token.h"

#include "pkg/login/social/connector.h"
#include "pkg/login/social/social.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::oauthtoken {
namespace {

oauth2::Token TokenOf(const models::UserAuth& link) {
  return {.AccessToken = link.OAuthAccessToken,
          .TokenType = link.OAuthTokenType,
          .RefreshToken = link.OAuthRefreshToken,
          .Expiry = link.OAuthExpiry,
          .Extra = link.OAuthIdToken.empty() ? json::Value() : json::Value::Object({{"id_token", link.OAuthIdToken}})};
}

bool TokensEq(const oauth2::Token& left, const oauth2::Token& right) {
  return left.AccessToken == right.AccessToken && left.RefreshToken == right.RefreshToken &&
         left.Expiry == right.Expiry && left.TokenType == right.TokenType;
}

}  // namespace

bool OAuthTokenService::IsOAuthPassThruEnabled(const datasources::DataSource& dataSource) {
  return dataSource.JsonData.Get("oauthPassThru").MustBool();
}

std::optional<oauth2::Token> OAuthTokenService::GetCurrentOAuthToken(const Context& ctx,
                                                                     const user::SignedInUser* user) const {
  if (user == nullptr) {
    return std::nullopt;
  }
  const Result<models::UserAuth> link = authInfo.GetAuthInfo(ctx, {.UserId = user->UserID});
  if (link.Is(user::ErrUserNotFound)) {
    logger.Debug("no OAuth token for user found", "userId", user->UserID, "username", user->Login);
    return std::nullopt;
  }
  if (!link) {
    logger.Error("failed to get OAuth token for user", "userId", user->UserID, "username", user->Login, "error",
                 link.Err());
    return std::nullopt;
  }
  std::optional<oauth2::Token> token = Renew(ctx, *user, *link);
  if (!token || TokensEq(*token, TokenOf(*link))) {
    return token;
  }
  // The provider may have voided the old refresh token, so the new one is kept also when the caller has left.
  const Result<> stored = authInfo.UpdateAuthInfo(
      ctx.Detached(),
      {.AuthModule = link->AuthModule, .AuthId = link->AuthId, .UserId = link->UserId, .OAuthToken = token});
  if (!stored) {
    logger.Error("failed to update auth info during token refresh", "userId", user->UserID, "username", user->Login,
                 "error", stored.Err());
    return std::nullopt;
  }
  logger.Debug("updated OAuth info for user", "userId", user->UserID, "username", user->Login);
  return token;
}

std::map<std::string, std::string> OAuthTokenService::PassThruHeaders(const Context& ctx,
                                                                      const datasources::DataSource& dataSource,
                                                                      const user::SignedInUser& user) const {
  std::map<std::string, std::string> headers;
  if (!IsOAuthPassThruEnabled(dataSource)) {
    return headers;
  }
  if (const std::optional<oauth2::Token> token = GetCurrentOAuthToken(ctx, &user)) {
    headers["Authorization"] = token->Authorization();
    if (!token->IDToken().empty()) {
      headers["X-ID-Token"] = token->IDToken();
    }
  }
  return headers;
}

std::optional<oauth2::Token> OAuthTokenService::Renew(const Context& ctx, const user::SignedInUser& user,
                                                      const models::UserAuth& link) const {
  const Result<const social::SocialConnector*> connector = social.GetConnector(link.AuthModule);
  if (!connector) {
    logger.Error("failed to get OAuth connector", "provider", link.AuthModule, "error", connector.Err());
    return std::nullopt;
  }
  const Result<http::Client> client = social.GetOAuthHttpClient(link.AuthModule);
  if (!client) {
    logger.Error("failed to get OAuth http client", "provider", link.AuthModule, "error", client.Err());
    return std::nullopt;
  }
  const Result<oauth2::Token> token = (*connector)->Renew(ctx, *client, TokenOf(link));
  if (!token) {
    logger.Error("failed to retrieve OAuth access token", "provider", link.AuthModule, "userId", user.UserID,
                 "username", user.Login, "error", token.Err());
  }
  return token.OrNothing();
}

}  // namespace lumeris::oauthtoken
