#include "plugin-sdk/google/tokenprovider/token_provider.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "plugin-sdk/google/googleauth/credentials.h"

namespace lumeris::tokenprovider {
namespace {

constexpr Duration RenewalMargin = 10s;

std::string CreateCacheKey(std::string_view kind, const Config& config) {
  std::string key = text::Format("%v_%v_%v_%v_%v", kind, config.DataSourceID, config.DataSourceUpdated.Unix(),
                                 config.RoutePath, config.RouteMethod);
  if (config.Scopes.empty()) {
    return key;
  }
  std::vector<std::string> scopes = config.Scopes;
  std::ranges::sort(scopes);
  return text::Concat(key, "_", text::Join(scopes, "-"));
}

}  // namespace

TokenCache& TokenCache::Shared() {
  // Never destroyed: tasks may still ask while the process ends.
  static TokenCache* const cache = new TokenCache(tasks::Clock::System());
  return *cache;
}

Result<std::string> TokenCache::GetAccessToken(const Context& ctx, const TokenSource& source) {
  return exchanges.DoPersistently(ctx, source.CacheKey, [&] { return KeptOrNew(ctx, source); });
}

Result<std::string> TokenCache::KeptOrNew(const Context& ctx, const TokenSource& source) {
  {
    const std::lock_guard lock(mutex);
    // A token without an expiry has the zero time, and so is kept for nobody.
    const auto kept = tokens.find(source.CacheKey);
    if (kept != tokens.end() && kept->second.Expiry > clock.Now() + RenewalMargin) {
      return kept->second.AccessToken;
    }
  }
  const oauth2::Token token = TRY(source.GetToken(ctx, clock));
  const std::lock_guard lock(mutex);
  tokens.insert_or_assign(source.CacheKey, token);
  return token.AccessToken;
}

TokenProvider NewJwtAccessTokenProvider(Config config, TokenCache& cache) {
  std::string key = CreateCacheKey("jwt", config);
  auto getToken = [config = std::move(config)](const Context& ctx, const tasks::Clock& clock) {
    const JwtTokenConfig& jwt = config.JwtTokenConfig;
    const googleauth::ServiceAccount account{.Email = jwt.Email, .PrivateKey = jwt.PrivateKey, .TokenURI = jwt.URI};
    return googleauth::FetchToken(ctx, account, config.Scopes, clock);
  };
  return {{.CacheKey = std::move(key), .GetToken = std::move(getToken)}, cache};
}

TokenProvider NewGceAccessTokenProvider(Config config, TokenCache& cache) {
  std::string key = CreateCacheKey("gce", config);
  auto getToken = [scopes = std::move(config.Scopes)](const Context& ctx,
                                                      const tasks::Clock& clock) -> Result<oauth2::Token> {
    const googleauth::Credentials credentials = TRY(googleauth::FindDefaultCredentials(ctx));
    return googleauth::FetchToken(ctx, credentials, scopes, clock);
  };
  return {{.CacheKey = std::move(key), .GetToken = std::move(getToken)}, cache};
}

}  // namespace lumeris::tokenprovider
