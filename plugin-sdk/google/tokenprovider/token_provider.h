#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/oauth2/token.h"
#include "base/tasks/once.h"

namespace lumeris::tasks {
class Clock;
}

/// Access tokens for the routes of data sources that lead to Google's APIs.
namespace lumeris::tokenprovider {

/// A service account.
struct JwtTokenConfig {
  std::string Email{};
  std::string PrivateKey{};  ///< PEM.
  std::string URI{};         ///< Of the token endpoint; Google's own when empty.
};

/// All but the service account make up the key in the cache, so a data source that is saved again gets new tokens.
struct Config {
  std::string RoutePath{};
  std::string RouteMethod{};
  int64_t DataSourceID = 0;
  Time DataSourceUpdated{};
  std::vector<std::string> Scopes{};
  tokenprovider::JwtTokenConfig JwtTokenConfig{};
};

struct TokenSource {
  std::string CacheKey;
  /// Makes a new exchange at each call.
  std::function<Result<oauth2::Token>(const Context& ctx, const tasks::Clock& clock)> GetToken;
};

/// The last token for each key; none is ever removed. Safe to use from any thread.
class TokenCache {
 public:
  /// The process's own, on the system's clock.
  static TokenCache& Shared();

  explicit TokenCache(const tasks::Clock& clock) : clock(clock) {}

  /// The kept token while it has more than ten seconds to live, else a new one. Callers with the same key wait for a
  /// running exchange and share its outcome; other callers don't wait. A failure changes nothing.
  Result<std::string> GetAccessToken(const Context& ctx, const TokenSource& source);

 private:
  Result<std::string> KeptOrNew(const Context& ctx, const TokenSource& source);

  const tasks::Clock& clock;
  tasks::SingleFlight<std::string> exchanges;
  std::mutex mutex;
  std::map<std::string, oauth2::Token> tokens;
};

/// Cheap to make, since the tokens are the cache's. Safe to use from any thread.
class TokenProvider {
 public:
  TokenProvider(TokenSource source, TokenCache& cache) : source(std::move(source)), cache(&cache) {}

  Result<std::string> GetAccessToken(const Context& ctx) const { return cache->GetAccessToken(ctx, source); }

 private:
  TokenSource source;
  TokenCache* cache;
};

/// For the configuration's service account.
TokenProvider NewJwtAccessTokenProvider(Config config, TokenCache& cache = TokenCache::Shared());

/// For whatever `googleauth::FindDefaultCredentials` finds when a token is needed.
TokenProvider NewGceAccessTokenProvider(Config config, TokenCache& cache = TokenCache::Shared());

}  // namespace lumeris::tokenprovider
