#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::http {
struct Client;
}

namespace lumeris::social {

class SocialConnector;

/// The settings of one provider, from the section "auth." and its key. conf/defaults.ini explains them.
struct OAuthInfo {
  std::string ClientId;
  std::string ClientSecret;
  std::vector<std::string> Scopes;
  std::string AuthUrl;
  std::string TokenUrl;
  bool Enabled = false;
  std::string EmailAttributeName;
  std::string EmailAttributePath;
  std::string RoleAttributePath;
  bool RoleAttributeStrict = false;
  std::string GroupsAttributePath;
  std::string TeamIdsAttributePath;
  std::vector<std::string> AllowedDomains;
  bool AllowAssignZephrinAdmin = false;
  std::string HostedDomain;
  std::string ApiUrl;
  std::string TeamsUrl;
  bool AllowSignup = false;
  std::string Name;
  std::string Icon;
  std::string TlsClientCert;
  std::string TlsClientKey;
  std::string TlsClientCa;
  bool TlsSkipVerify = false;
  bool UsePKCE = false;
};

/// By the providers' keys, such as "github" and "generic_oauth".
using OAuthInfos = std::map<std::string, OAuthInfo, std::less<>>;

/// A link between a user and an identity names its source by this, followed by the provider's key.
inline constexpr std::string_view AuthModulePrefix = "oauth_";

/// The OAuth providers through which users can sign in. Nothing changes after the start, so it is safe to use from any
/// thread, and what it hands out by pointer or reference lives as long as it does.
class Service {
 public:
  virtual ~Service() = default;

  /// Never null. `name` is the key of an enabled provider, with or without `AuthModulePrefix`.
  virtual Result<const SocialConnector*> GetConnector(std::string_view name) const = 0;

  /// A new client with the provider's TLS settings, whose files are read at each call. `name` is as for `GetConnector`.
  virtual Result<http::Client> GetOAuthHttpClient(std::string_view name) const = 0;

  /// Null unless a provider with exactly this key is enabled.
  virtual const OAuthInfo* GetOAuthInfoProvider(std::string_view key) const = 0;

  /// The enabled providers.
  virtual const OAuthInfos& GetOAuthInfoProviders() const = 0;

  /// Whether it is enabled, for the key of each provider that the server knows.
  virtual std::map<std::string, bool> GetOAuthProviders() const = 0;
};

}  // namespace lumeris::social
