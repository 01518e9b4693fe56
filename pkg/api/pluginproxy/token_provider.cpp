#include "pkg/api/pluginproxy/token_provider.h"

#include "base/http/server.h"
#include "base/oauth2/endpoint.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/azure/azcredentials/credentials.h"
#include "plugin-sdk/azure/azsettings/settings.h"
#include "plugin-sdk/azure/aztokenprovider/token_provider.h"
#include "plugin-sdk/google/tokenprovider/token_provider.h"

namespace lumeris::pluginproxy {
namespace {

using plugins::JWTTokenAuth;

std::string ParamOf(const JWTTokenAuth& auth, const std::string& name) {
  const auto found = auth.Params.find(name);
  return found != auth.Params.end() ? found->second : "";
}

Result<std::optional<JWTTokenAuth>> InterpolateAuthParams(const std::optional<JWTTokenAuth>& auth,
                                                          const TemplateData& data) {
  std::optional<JWTTokenAuth> rendered = auth;
  if (rendered) {
    rendered->Url = TRY(InterpolateString(rendered->Url, data));
    for (auto& [name, value] : rendered->Params) {
      value = TRY(InterpolateString(value, data));
    }
  }
  return rendered;
}

Result<std::optional<int64_t>> ReadSeconds(const json::Value& answer, std::string_view name) {
  const json::Value& member = answer[name];
  if (member.IsNull()) {
    return std::nullopt;
  }
  return std::optional(TRY_OR(text::ParseInt(member.IsString() ? *member.AsString() : member.NumberText()),
                              errors::Format("%q in the token answer: %w", name, error)));
}

/// Without an expiry the token serves one request.
Result<Time> ReadExpiry(const json::Value& answer, Time now) {
  if (const std::optional<int64_t> end = TRY(ReadSeconds(answer, "expires_on"))) {
    return Time::FromUnix(*end);
  }
  return now + SpanOf(TRY(ReadSeconds(answer, "expires_in")).value_or(0), 1s);
}

/// The token endpoint's URL may hold secure settings.
Error WithoutURL(const Error& error) {
  const auto* failed = error.As<http::RequestError>();
  return failed != nullptr ? failed->Err : error;
}

/// Under a context of its own: the token also serves those who come after this caller has left.
Result<oauth2::Token> FetchToken(const Context& ctx, const tasks::Clock& clock, const JWTTokenAuth& auth,
                                 std::span<const std::string> secrets) {
  url::Values form;
  for (const auto& [name, value] : auth.Params) {
    form.Add(name, value);
  }
  const http::DetachedScope detached(ctx);
  http::Request request =
      TRY_OR(http::NewRequest(detached, "POST", auth.Url, form.Encode()), errors::New("invalid URL"));
  request.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  // A redirect would carry the secrets to wherever it points.
  const http::Client client{.FollowRedirects = false};
  oauth2::Token token = TRY_OR(oauth2::FetchToken(client, std::move(request), clock, secrets), WithoutURL(error));
  token.Expiry = TRY(ReadExpiry(token.Extra, clock.Now()));
  return token;
}

AccessTokenProvider NewGenericAccessTokenProvider(tokenprovider::TokenCache& tokens, const plugins::Route& route,
                                                  const DSInfo& dataSource, JWTTokenAuth auth) {
  std::string key = text::Format("%v_%v_%v_%v", dataSource.ID, dataSource.Updated.Unix(), route.Path, route.Method);
  std::vector<std::string> secrets;
  for (const auto& [name, value] : dataSource.Settings.SecureJsonData) {
    if (!value.empty()) {
      secrets.push_back(value);
    }
  }
  return [&tokens, key = std::move(key), auth = std::move(auth),
          secrets = std::move(secrets)](const Context& ctx) -> Result<std::string> {
    const log::Logger logger = log::New("data-proxy-log");
    bool isNew = false;
    const auto fetch = [&](const Context& ctx, const tasks::Clock& clock) -> Result<oauth2::Token> {
      oauth2::Token token = TRY(FetchToken(ctx, clock, auth, secrets));
      logger.Info("Got new access token", "ExpiresOn", token.Expiry);
      isNew = true;
      return token;
    };
    std::string token = TRY(tokens.GetAccessToken(ctx, {.CacheKey = key, .GetToken = fetch}));
    if (!isNew) {
      logger.Info("Using token from cache");
    }
    return token;
  };
}

tokenprovider::Config GoogleConfig(const plugins::Route& route, const DSInfo& dataSource, const JWTTokenAuth& auth) {
  return {.RoutePath = route.Path,
          .RouteMethod = route.Method,
          .DataSourceID = dataSource.ID,
          .DataSourceUpdated = dataSource.Updated,
          .Scopes = auth.Scopes.value_or(std::vector<std::string>()),
          .JwtTokenConfig = {.Email = ParamOf(auth, "client_email"),
                             .PrivateKey = ParamOf(auth, "private_key"),
                             .URI = ParamOf(auth, "token_uri")}};
}

AccessTokenProvider FromGoogle(tokenprovider::TokenProvider source) {
  return [source = std::move(source)](const Context& ctx) { return source.GetAccessToken(ctx); };
}

AccessTokenProvider NewJwtAccessTokenProvider(const plugins::Route& route, const DSInfo& dataSource,
                                              const JWTTokenAuth& auth) {
  return FromGoogle(tokenprovider::NewJwtAccessTokenProvider(GoogleConfig(route, dataSource, auth)));
}

AccessTokenProvider NewGceAccessTokenProvider(const plugins::Route& route, const DSInfo& dataSource,
                                              const JWTTokenAuth& auth) {
  return FromGoogle(tokenprovider::NewGceAccessTokenProvider(GoogleConfig(route, dataSource, auth)));
}

azcredentials::AzureCredentials GetAzureCredentials(const azsettings::AzureSettings& settings,
                                                    const JWTTokenAuth& auth) {
  const std::string type = text::AsciiLower(ParamOf(auth, "azure_auth_type"));
  const std::string clientID = ParamOf(auth, "client_id");
  if (type == "msi" || (type.empty() && clientID.empty() && settings.ManagedIdentityEnabled)) {
    return azcredentials::AzureManagedIdentityCredentials{};
  }
  return azcredentials::AzureClientSecretCredentials{.AzureCloud = ParamOf(auth, "azure_cloud"),
                                                     .Authority = auth.Url,
                                                     .TenantId = ParamOf(auth, "tenant_id"),
                                                     .ClientId = clientID,
                                                     .ClientSecret = ParamOf(auth, "client_secret")};
}

Result<AccessTokenProvider> NewAzureAccessTokenProvider(const azsettings::AzureSettings& settings,
                                                        const JWTTokenAuth& auth) {
  const aztokenprovider::AzureTokenProvider source =
      TRY(aztokenprovider::NewAzureAccessTokenProvider(settings, GetAzureCredentials(settings, auth)));
  return AccessTokenProvider(
      [source, scopes = auth.Scopes](const Context& ctx) { return source.GetAccessToken(ctx, scopes); });
}

}  // namespace

Result<AccessTokenProvider> GetTokenProvider(const azsettings::AzureSettings& azure, tokenprovider::TokenCache& tokens,
                                             const plugins::Route& route, const DSInfo& dataSource) {
  const std::optional<JWTTokenAuth> tokenAuth = TRY(InterpolateAuthParams(route.TokenAuth, dataSource.Settings));
  const std::optional<JWTTokenAuth> jwtTokenAuth = TRY(InterpolateAuthParams(route.JwtTokenAuth, dataSource.Settings));
  std::string type(dataSource.Settings.JsonData["authenticationType"].AsString().value_or(""));
  if (type.empty()) {
    type = route.AuthType;
  }

  if (type.empty()) {
    return tokenAuth      ? NewGenericAccessTokenProvider(tokens, route, dataSource, *tokenAuth)
           : jwtTokenAuth ? NewJwtAccessTokenProvider(route, dataSource, *jwtTokenAuth)
                          : nullptr;
  }
  if (type == "gce" || type == "jwt") {
    if (!jwtTokenAuth) {
      return errors::Format("'jwtTokenAuth' not configured for authentication type '%s'", type);
    }
    return type == "gce" ? NewGceAccessTokenProvider(route, dataSource, *jwtTokenAuth)
                         : NewJwtAccessTokenProvider(route, dataSource, *jwtTokenAuth);
  }
  if (type == "azure") {
    if (!tokenAuth) {
      return errors::Format("'tokenAuth' not configured for authentication type '%s'", type);
    }
    return NewAzureAccessTokenProvider(azure, *tokenAuth);
  }
  return errors::Format("authentication type '%s' not supported", type);
}

}  // namespace lumeris::pluginproxy
