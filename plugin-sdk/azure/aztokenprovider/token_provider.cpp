#include "plugin-sdk/azure/aztokenprovider/token_provider.h"

namespace lumeris::aztokenprovider {

Result<std::string> AzureTokenProvider::GetAccessToken(const Context& ctx, const std::optional<Scopes>& scopes) const {
  if (!scopes) {
    return errors::New("parameter 'scopes' cannot be nil");
  }
  return cache->GetAccessToken(ctx, retriever, *scopes);
}

Result<AzureTokenProvider> NewAzureAccessTokenProvider(const azsettings::AzureSettings& settings,
                                                       const azcredentials::AzureCredentials& credentials,
                                                       ConcurrentTokenCache& cache) {
  if (const auto* identity = std::get_if<azcredentials::AzureManagedIdentityCredentials>(&credentials)) {
    return AzureTokenProvider(TRY(NewManagedIdentityTokenRetriever(settings, *identity)), cache);
  }
  const auto& registration = std::get<azcredentials::AzureClientSecretCredentials>(credentials);
  return AzureTokenProvider(TRY(NewClientSecretTokenRetriever(registration)), cache);
}

}  // namespace lumeris::aztokenprovider
