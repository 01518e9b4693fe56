#pragma once

#include <memory>
#include <optional>
#include <string>

#include "plugin-sdk/azure/aztokenprovider/token_cache.h"

namespace lumeris::aztokenprovider {

/// The tokens of one credential. Cheap to make and to copy, since they are the cache's. Safe to use from any thread.
class AzureTokenProvider {
 public:
  AzureTokenProvider(std::shared_ptr<TokenRetriever> retriever, ConcurrentTokenCache& cache)
      : retriever(std::move(retriever)), cache(&cache) {}

  /// An absent list, as of a route that names no scopes, is an error. An empty one is passed on.
  Result<std::string> GetAccessToken(const Context& ctx, const std::optional<Scopes>& scopes) const;

 private:
  std::shared_ptr<TokenRetriever> retriever;
  ConcurrentTokenCache* cache;
};

/// Fails when no retriever can be made for the credentials. Nothing is sent before the first token is asked for.
Result<AzureTokenProvider> NewAzureAccessTokenProvider(const azsettings::AzureSettings& settings,
                                                       const azcredentials::AzureCredentials& credentials,
                                                       ConcurrentTokenCache& cache = ConcurrentTokenCache::Shared());

}  // namespace lumeris::aztokenprovider
