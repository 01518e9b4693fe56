#include "plugin-sdk/azure/aztokenprovider/token_provider.h"

#include "base/oauth2/testkit/token_service.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::aztokenprovider {
namespace {

using azcredentials::AzureClientSecretCredentials;
using azcredentials::AzureManagedIdentityCredentials;
using oauth2::testkit::TokenRequest;
using oauth2::testkit::TokenService;
using testing::HasSubstr;

class AzureTokens : public testing::Test {
 protected:
  Result<std::string> TokenOf(const azcredentials::AzureCredentials& credentials,
                              const std::optional<Scopes>& scopes = Scopes{"https://db.test/.default"}) {
    return TRY(NewAzureAccessTokenProvider(settings, credentials, cache)).GetAccessToken({}, scopes);
  }

  testkit::ManualClock clock;
  ConcurrentTokenCache cache{clock};
  azsettings::AzureSettings settings{.ManagedIdentityEnabled = true};
  const TokenService service;
  AzureClientSecretCredentials app{
      .Authority = service.URL() + "/", .TenantId = "My-tenant.1", .ClientId = "id", .ClientSecret = "s&cret"};
};

TEST_F(AzureTokens, AClientSecretIsTradedAtItsTenantsEndpoint) {
  EXPECT_EQ(MUST(TokenOf(app, Scopes{"b", "a"})), "token-1");
  const TokenRequest request = service.Requests().at(0);
  EXPECT_EQ(request.Method + " " + request.Path, "POST /My-tenant.1/oauth2/v2.0/token");
  EXPECT_EQ(request.Form.Encode(), "client_id=id&client_secret=s%26cret&grant_type=client_credentials&scope=b+a");
  EXPECT_FALSE(request.Header.Has("Authorization"));

  clock.Advance(57min);
  EXPECT_EQ(MUST(TokenOf(app, Scopes{"a", "b"})), "token-1");
  EXPECT_EQ(MUST(TokenOf(app, Scopes())), "token-2");
  EXPECT_FAILS(TokenOf(app, std::nullopt), "parameter 'scopes' cannot be nil");
  app.ClientSecret = "another";
  EXPECT_EQ(MUST(TokenOf(app, Scopes{"a", "b"})), "token-3");

  app.Authority = text::Format("127.0.0.1:%d", testkit::FreePort());
  EXPECT_FAILS(TokenOf(app), HasSubstr("https://" + app.Authority + "/My-tenant.1/"));
}

TEST_F(AzureTokens, EachCloudHasItsAuthority) {
  const std::pair<std::string, std::string_view> known[] = {{"AzureCloud", "login.microsoftonline.com"},
                                                            {"AzureChinaCloud", "login.chinacloudapi.cn"},
                                                            {"AzureUSGovernment", "login.microsoftonline.us"}};
  for (const auto& [cloud, host] : known) {
    EXPECT_EQ(MUST(NewClientSecretTokenRetriever({cloud, "", "t", "id", "abc"}))->GetCacheKey(),
              text::Format("azure|clientsecret|https://%s/|t|id|%s", host,
                           "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
  }
  for (const std::string cloud : {"AzureGermanCloud", "azurecloud", ""}) {
    EXPECT_FAILS(TokenOf(AzureClientSecretCredentials{cloud}), "the Azure cloud '" + cloud + "' not supported");
  }
}

TEST_F(AzureTokens, ATenantCannotChooseThePath) {
  for (const std::string tenant : {"", ".", "..", "a/b", "a?", "a#", "%2e", "a b", "a\\b", "é"}) {
    app.TenantId = tenant;
    EXPECT_FAILS(TokenOf(app), HasSubstr("invalid tenant id")) << tenant;
  }
  EXPECT_TRUE(service.Requests().empty());
}

TEST_F(AzureTokens, ARefusalShowsItsStatusAndNoSecret) {
  const TokenService refusing([&](http::ResponseWriter& writer, const TokenRequest& request, std::string_view) {
    writer.Header().Set("Location", service.URL());
    writer.WriteHeader(std::stoi(request.Path.substr(1)));
    writer.Write(R"({"error_description":"not s&cret"})").Ignore();
  });
  app.Authority = refusing.URL();
  const std::pair<std::string, std::string> cases[] = {
      {"401", R"(oauth2: cannot fetch token: 401 Unauthorized: "not xxxxx")"},
      {"307", R"(oauth2: cannot fetch token: 307 Temporary Redirect: "not xxxxx")"},
      {"200", "oauth2: the token answer with status 200 has no access_token"},
  };
  for (const auto& [status, reason] : cases) {
    app.TenantId = status;
    EXPECT_FAILS(TokenOf(app), reason);
  }
  const testkit::ScopedEnv endpoint("IDENTITY_ENDPOINT", refusing.URL() + "/401");
  const testkit::ScopedEnv header("IDENTITY_HEADER", "s&cret");
  EXPECT_FAILS(TokenOf(AzureManagedIdentityCredentials()), cases[0].second);
}

TEST_F(AzureTokens, AManagedIdentityIsTheCredentialsThenTheServersThenTheSystems) {
  const testkit::ScopedEnv endpoint("IDENTITY_ENDPOINT", service.URL() + "/msi/token");
  const testkit::ScopedEnv header("IDENTITY_HEADER", "proof");
  EXPECT_EQ(MUST(TokenOf(AzureManagedIdentityCredentials())), "token-1");
  settings.ManagedIdentityClientId = "server";
  EXPECT_EQ(MUST(TokenOf(AzureManagedIdentityCredentials())), "token-2");
  EXPECT_EQ(MUST(TokenOf(AzureManagedIdentityCredentials{"server"})), "token-2");
  EXPECT_EQ(MUST(TokenOf(AzureManagedIdentityCredentials{"own"})), "token-3");

  std::vector<std::string> queries;
  for (const TokenRequest& request : service.Requests()) {
    EXPECT_EQ(request.Method + " " + request.Path, "GET /msi/token");
    EXPECT_EQ(request.Header.Get("X-IDENTITY-HEADER"), "proof");
    queries.push_back(request.Query.Encode());
  }
  EXPECT_THAT(queries, testing::ElementsAre("api-version=2019-08-01&resource=https%3A%2F%2Fdb.test",
                                            "api-version=2019-08-01&client_id=server&resource=https%3A%2F%2Fdb.test",
                                            "api-version=2019-08-01&client_id=own&resource=https%3A%2F%2Fdb.test"));

  EXPECT_FAILS(TokenOf(AzureManagedIdentityCredentials(), Scopes()), HasSubstr("exactly one scope"));
  settings.ManagedIdentityEnabled = false;
  EXPECT_FAILS(TokenOf(AzureManagedIdentityCredentials()),
               "managed identity authentication is not enabled in Zephrin config");
}

TEST_F(AzureTokens, WithoutBothVariablesTheMetadataServiceIsAsked) {
  const TokenService metadata([](http::ResponseWriter& writer, const TokenRequest&, std::string_view) {
    writer.Write(R"({"access_token":"machine","expires_on":"1800000000"})").Ignore();
  });
  for (const std::string missing : {"IDENTITY_ENDPOINT", "IDENTITY_HEADER"}) {
    const testkit::ScopedEnv endpoint("IDENTITY_ENDPOINT", service.URL());
    const testkit::ScopedEnv header("IDENTITY_HEADER", "proof");
    const testkit::ScopedEnv unset(missing, std::nullopt);
    const auto retriever = MUST(NewManagedIdentityTokenRetriever(settings, {}, metadata.URL()));
    EXPECT_EQ(retriever->GetCacheKey(), "azure|msi|system");
    MUST(retriever->Init());
    EXPECT_THAT(MUST(retriever->GetAccessToken({}, {"vault"}, clock)),
                testing::FieldsAre("machine", Time::FromUnix(1'800'000'000)));

    const TokenRequest request = metadata.Requests().back();
    EXPECT_EQ(request.Method + " " + request.Path, "GET /metadata/identity/oauth2/token");
    EXPECT_EQ(request.Query.Encode(), "api-version=2018-02-01&resource=vault");
    EXPECT_EQ(request.Header.Get("Metadata"), "true");
    EXPECT_FALSE(request.Header.Has("X-IDENTITY-HEADER"));
  }
}

}  // namespace
}  // namespace lumeris::aztokenprovider
