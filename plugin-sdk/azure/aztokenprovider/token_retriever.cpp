/*
 * Gets access tokens for Azure, either with the managed identity of the machine or hosting
 * service, or with a client id and secret. The two factory functions at the end settle the client
 * id or the authority and hand back a retriever behind the common interface. `Init` then works out
 * the address to ask, and `GetAccessToken` depends on it: before `Init` that address is empty.
 * Once `Init` has succeeded, `GetAccessToken` just reads the fields, which is what lets many tasks
 * call it on one retriever. Nothing is cached here; `GetCacheKey` gives callers the key to do so.
 */
#include "plugin-sdk/azure/aztokenprovider/token_retriever.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/oauth2/client.h"
#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::aztokenprovider {
namespace {

class ManagedIdentityTokenRetriever final : public TokenRetriever {
 public:
  ManagedIdentityTokenRetriever(std::string clientId, std::string_view metadataService)
      : clientId(std::move(clientId)), metadataService(metadataService) {}

  std::string GetCacheKey() const override {
    // Without a client id the key is `azure|msi|system`, so retrievers for the machine's own
    // identity share one entry.
    return text::Format("azure|msi|%s", clientId.empty() ? "system" : clientId);
  }

  Result<> Init() override {
    const std::string hostingEndpoint = os::GetEnv("IDENTITY_ENDPOINT");
    // The header is read just when there is an endpoint, so a lone IDENTITY_HEADER leaves it
    // empty. `IsHosted` then stands for both variables being set.
    identityHeader = hostingEndpoint.empty() ? "" : os::GetEnv("IDENTITY_HEADER");
    // Must follow the assignment of `identityHeader`, which `IsHosted` looks at. An endpoint
    // without a header falls back to the metadata service.
    endpoint = IsHosted() ? hostingEndpoint : metadataService + "/metadata/identity/oauth2/token";
    return {};
  }

  Result<AccessToken> GetAccessToken(const Context& ctx, const Scopes& scopes,
                                     const tasks::Clock& clock) const override {
    if (scopes.size() != 1) {
      return errors::Format("a managed identity takes exactly one scope, not %d", scopes.size());
    }
    // The request names a resource rather than a scope, so scope `r/.default` becomes resource
    // `r`. A scope without that suffix is passed on as it is.
    http::Request request = TRY(RequestFor(ctx, text::TrimSuffix(scopes.front(), "/.default")));
    const oauth2::Token token =
        TRY(oauth2::FetchToken(oauth2::MetadataClient(), std::move(request), clock, {&identityHeader, 1}));
    return AccessToken{token.AccessToken, token.Expiry};
  }

 private:
  /// Whether a hosting service stands in for the machine's metadata service.
  bool IsHosted() const { return !identityHeader.empty(); }

  Result<http::Request> RequestFor(const Context& ctx, std::string_view resource) const {
    http::Request request = TRY(http::NewRequest(ctx, "GET", endpoint));
    // Starts from the query that the endpoint already has, so parameters within IDENTITY_ENDPOINT
    // are kept.
    url::Values query = request.URL.Query();
    query.Set("resource", std::string(resource));
    // Leaving the parameter out asks for the system-assigned identity.
    if (!clientId.empty()) {
      query.Set("client_id", clientId);
    }
    // The two services take different API versions and tell genuine callers by different headers.
    if (IsHosted()) {
      query.Set("api-version", "2019-08-01");
      request.Header.AddVerbatim("X-IDENTITY-HEADER", identityHeader);
    } else {
      query.Set("api-version", "2018-02-01");
      request.Header.Set("Metadata", "true");
    }
    // `query` is a separate object, so its parameters reach the request by this assignment, which
    // has to come after the last `Set`.
    request.URL.RawQuery = query.Encode();
    return request;
  }

  const std::string clientId;
  const std::string metadataService;
  // `Init` sets this and `identityHeader` together; they must stay a pair, as the header belongs
  // to the hosting endpoint.
  std::string endpoint;
  std::string identityHeader;
};

Result<std::string> ResolveAuthorityForCloud(std::string_view cloud) {
  static constexpr std::pair<std::string_view, std::string_view> Authorities[] = {
      {azsettings::AzurePublic, "https://login.microsoftonline.com/"},
      {azsettings::AzureChina, "https://login.chinacloudapi.cn/"},
      {azsettings::AzureUSGovernment, "https://login.microsoftonline.us/"},
  };
  // Names are compared exactly. A cloud outside the table, an empty name included, ends in the
  // error below.
  for (const auto& [name, authority] : Authorities) {
    if (name == cloud) {
      return std::string(authority);
    }
  }
  return errors::Format("the Azure cloud '%s' not supported", cloud);
}

/// Letters, digits, "." and "-", but not dots alone, which would lead to another path.
bool IsTenantID(std::string_view id) {
  // The trimming also refuses an empty id, which `all_of` alone would accept. For example, `..`
  // trims to nothing and fails, while `a.b` passes both tests.
  return !text::Trim(id, ".").empty() && std::ranges::all_of(id, [](char byte) {
    return text::IsAsciiAlphanumeric(byte) || byte == '.' || byte == '-';
  });
}

class ClientSecretTokenRetriever final : public TokenRetriever {
 public:
  /// The credentials name their authority.
  explicit ClientSecretTokenRetriever(azcredentials::AzureClientSecretCredentials credentials)
      : credentials(std::move(credentials)) {}

  std::string GetCacheKey() const override {
    // The secret enters as a hash: a changed secret gives a new key, so tokens got with the old
    // one are not found under it, and the key does not show the secret.
    return text::Format("azure|clientsecret|%s|%s|%s|%s", credentials.Authority, credentials.TenantId,
                        credentials.ClientId, crypto::Sha256Hex(credentials.ClientSecret));
  }

  Result<> Init() override {
    if (!IsTenantID(credentials.TenantId)) {
      return errors::Format("invalid tenant id %q", credentials.TenantId);
    }
    const std::string_view authority = text::TrimSuffix(credentials.Authority, "/");
    // One trailing slash is trimmed first, so that authorities with and without it give the same
    // URL: `host/` and tenant `t` make `host/t/oauth2/v2.0/token` after the https scheme. An
    // authority that has a scheme keeps it.
    tokenURL = text::Concat(authority.contains("://") ? "" : "https://", authority, "/", credentials.TenantId,
                            "/oauth2/v2.0/token");
    return {};
  }

  Result<AccessToken> GetAccessToken(const Context& ctx, const Scopes& scopes,
                                     const tasks::Clock& clock) const override {
    const oauth2::Client client({.ClientID = credentials.ClientId,
                                 .ClientSecret = credentials.ClientSecret,
                                 .TokenURL = tokenURL,
                                 .Style = oauth2::AuthStyle::InParams},
                                clock);
    // Several scopes are allowed here and go out in one parameter, `a` and `b` as `a b`. Their
    // `/.default` suffix stays, unlike for managed identities.
    const url::Values form{{"grant_type", "client_credentials"}, {"scope", text::Join(scopes, " ")}};
    // A redirect would carry the secret to wherever it points.
    const http::Client via{.FollowRedirects = false};
    const oauth2::Token token = TRY(client.Grant(ctx, via, form));
    return AccessToken{token.AccessToken, token.Expiry};
  }

 private:
  const azcredentials::AzureClientSecretCredentials credentials;
  // Empty until `Init` has accepted the tenant id.
  std::string tokenURL;
};

}  // namespace

Result<std::unique_ptr<TokenRetriever>> NewManagedIdentityTokenRetriever(
    const azsettings::AzureSettings& settings, const azcredentials::AzureManagedIdentityCredentials& credentials,
    std::string_view metadataService) {
  if (!settings.ManagedIdentityEnabled) {
    return errors::New("managed identity authentication is not enabled in Zephrin config");
  }
  // The credential's own client id wins over the configured one. If both are empty, the retriever
  // uses the system-assigned identity.
  return std::make_unique<ManagedIdentityTokenRetriever>(
      credentials.ClientId.empty() ? settings.ManagedIdentityClientId : credentials.ClientId, metadataService);
}

Result<std::unique_ptr<TokenRetriever>> NewClientSecretTokenRetriever(
    azcredentials::AzureClientSecretCredentials credentials) {
  // An authority in the credentials wins, and the cloud is then not looked at. It is filled in
  // before construction because both the cache key and `Init` read it from the credentials.
  if (credentials.Authority.empty()) {
    credentials.Authority = TRY(ResolveAuthorityForCloud(credentials.AzureCloud));
  }
  return std::make_unique<ClientSecretTokenRetriever>(std::move(credentials));
}

}  // namespace lumeris::aztokenprovider
