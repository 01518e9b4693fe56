#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "plugin-sdk/azure/azcredentials/credentials.h"
#include "plugin-sdk/azure/azsettings/settings.h"

namespace lumeris::tasks {
class Clock;
}

/// Access tokens from Azure Active Directory. No error or cache key shows a secret.
namespace lumeris::aztokenprovider {

using Scopes = std::vector<std::string>;

struct AccessToken {
  std::string Token;
  /// Zero when the answer did not say.
  Time ExpiresOn;
};

/// One credential, and the way to its tokens.
class TokenRetriever {
 public:
  virtual ~TokenRetriever() = default;

  /// Equal for retrievers that may share their tokens.
  virtual std::string GetCacheKey() const = 0;

  /// Comes before any token, from one task at a time, until it has succeeded once. It sends nothing and must not wait.
  virtual Result<> Init() = 0;

  /// Makes a new exchange at each call, from many tasks at once.
  virtual Result<AccessToken> GetAccessToken(const Context& ctx, const Scopes& scopes,
                                             const tasks::Clock& clock) const = 0;
};

inline constexpr std::string_view InstanceMetadataService = "http://169.254.169.254";

/// Fails unless the settings allow managed identities. It asks IDENTITY_ENDPOINT, where that and IDENTITY_HEADER are
/// set, and otherwise the metadata service. A token is for exactly one scope.
Result<std::unique_ptr<TokenRetriever>> NewManagedIdentityTokenRetriever(
    const azsettings::AzureSettings& settings, const azcredentials::AzureManagedIdentityCredentials& credentials,
    std::string_view metadataService = InstanceMetadataService);

/// Fails when there is no authority and the cloud has no known one. `Init` refuses a tenant id with anything but
/// letters, digits, "." and "-", for it becomes part of a path.
Result<std::unique_ptr<TokenRetriever>> NewClientSecretTokenRetriever(
    azcredentials::AzureClientSecretCredentials credentials);

}  // namespace lumeris::aztokenprovider
