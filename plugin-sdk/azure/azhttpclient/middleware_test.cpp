#include "plugin-sdk/azure/azhttpclient/middleware.h"

#include "base/crypto/random.h"
#include "base/http/testkit/calls.h"
#include "base/oauth2/testkit/token_service.h"
#include "base/testkit/expect.h"

namespace lumeris::azhttpclient {
namespace {

class AzureMiddlewareTest : public testing::Test {
 protected:
  /// Through a chain of its own.
  Result<http::Response> Send(const azcredentials::AzureCredentials& credentials, const Context& ctx = {}) const {
    const backend::httpclient::Middleware middleware = AzureMiddleware({}, credentials, {"read"});
    EXPECT_EQ(middleware.Name, "AzureAuthentication");
    const http::Request request = http::testkit::OutgoingRequest("GET", "http://db.test", {{"Authorization", "old"}});
    return middleware.CreateMiddleware({}, next)->RoundTrip(request.WithContext(ctx));
  }

  const oauth2::testkit::TokenService service;
  /// The process's cache has not seen this secret.
  const azcredentials::AzureClientSecretCredentials app{
      .Authority = service.URL(), .TenantId = "t", .ClientId = "id", .ClientSecret = crypto::NewUuid()};
  const std::shared_ptr<http::testkit::FakeTransport> next = std::make_shared<http::testkit::FakeTransport>();
};

TEST_F(AzureMiddlewareTest, AllClientsOfACredentialSendOneToken) {
  for (size_t i = 0; i < 2; ++i) {
    ASSERT_OK(Send(app));
    EXPECT_THAT(next->Requests.at(i).Header.Values("Authorization"), testing::ElementsAre("Bearer token-1"));
  }
  EXPECT_EQ(service.Requests().at(0).Form.Get("scope"), "read");
}

TEST_F(AzureMiddlewareTest, SendsNothingWithoutAToken) {
  EXPECT_FAILS(Send(azcredentials::AzureManagedIdentityCredentials()),
               "invalid Azure configuration: managed identity authentication is not enabled in Zephrin config");

  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  const Result<http::Response> response = Send(app, ended);
  EXPECT_FAILS(response, testing::StartsWith("failed to retrieve Azure access token: "));
  EXPECT_FAILS(response, ErrCanceled);
  EXPECT_TRUE(next->Requests.empty());
}

}  // namespace
}  // namespace lumeris::azhttpclient
