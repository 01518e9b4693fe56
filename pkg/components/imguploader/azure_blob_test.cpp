/*
 * Tests the Azure uploader in three ways: against a local Azurite process that checks signatures
 * itself, against a fake transport with set answers, and by comparing one signature with a text to
 * sign that is written out by hand. `Upload` builds a new uploader from settings on each call, so
 * a test must put its transport in place before it uploads.
 */
#include "pkg/components/imguploader/azure_blob.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/http/content/date.h"
#include "base/http/testkit/calls.h"
#include "base/testkit/process.h"
#include "pkg/components/imguploader/testkit/fixture.h"

namespace lumeris::imguploader {
namespace {

using testing::MatchesRegex;

const std::string Key = crypto::Base64Encode("the key of the account");

class AzureBlobTest : public testkit::UploaderTest {
 protected:
  Result<std::string> Upload(std::string_view key, std::string_view container = "pictures") const {
    const std::string keys =
        text::Format("account_name = console\naccount_key = %s\ncontainer_name = %s", key, container);
    return MUST(NewUploader("azure_blob", keys))->Upload({}, imagePath);
  }

  // Returns a copy, because the payload belongs to a result that is often a temporary of the
  // calling expression.
  static Error RefusalOf(const Result<std::string>& result) {
    const Error* refusal = result.Ok() ? nullptr : result.Err().As<Error>();
    if (refusal == nullptr) {
      errors::Fail("no refusal: %s", lumeris::testkit::ErrorText(result));
    }
    return *refusal;
  }

  // Blobs must be readable without a signature, as the URLs that `Upload` returns have none. The
  // query's names are out of order, so this request also tests the sorting in
  // `CanonicalizedResource`.
  void CreatePublicContainer() const {
    http::Request request = http::testkit::OutgoingRequest(
        "PUT", "https://console.blob.core.windows.net/pictures?timeout=600&restype=container",
        {{"X-Ms-Version", "2017-04-17"},
         {"X-Ms-Date", http::FormatDate(clock.Now())},
         {"X-Ms-Blob-Public-Access", "blob"}});
    Auth{"console", Key}.SignRequest(request);
    ASSERT_EQ(MUST(transport->RoundTrip(std::move(request))).StatusCode, 201);
  }
};

TEST_F(AzureBlobTest, AnImageReachesAzuriteAndComesBack) {
  const int port = lumeris::testkit::FreePort();
  lumeris::testkit::Process azurite({.Arguments = {"node", "node_modules/.bin/azurite-blob", "--silent", "--blobPort",
                                                   std::to_string(port), "--location", folder.Path()},
                                     .Environment = {{"AZURITE_ACCOUNTS", "console:" + Key}}});
  azurite.AwaitOutput("successfully listens");
  LeadTo(port);
  CreatePublicContainer();

  // What follows a whole key is not looked at.
  for (const std::string& key : {Key, Key + " (first key)"}) {
    // The key has 32 characters and the remark 12: `DecodeKey` fails at 44, 40 and 36 and succeeds
    // at 32, so both sign alike.
    const std::string url = MUST(Upload(key));
    EXPECT_THAT(url, MatchesRegex(R"(https://console\.blob\.core\.windows\.net/pictures/[0-9A-Za-z]{30}\.png)"));
    ExpectServesImage(url);
  }

  for (const std::string& key : {crypto::Base64Encode("another key"), std::string("?!")}) {
    // The first key is valid base64 but not the account's; the second has no whole group of four,
    // so nothing of it is used. Both are sent and refused by the service.
    const Error refusal = RefusalOf(Upload(key));
    EXPECT_EQ(refusal.Code, 403);
    EXPECT_THAT(refusal.Status, testing::StartsWith("403 "));
    EXPECT_EQ(refusal.AzureCode, "AuthorizationFailure");
    EXPECT_EQ(refusal.Header.Get("x-ms-error-code"), refusal.AzureCode);
  }
  // The right key gets past the signature check, so the missing container is what is reported.
  EXPECT_EQ(RefusalOf(Upload(Key, "missing")).AzureCode, "ContainerNotFound");
}

TEST_F(AzureBlobTest, EveryAnswerButSuccessIsARefusal) {
  const std::string huge(3 << 20, 'x');
  const struct {
    int Status;
    std::string Body, AzureCode;
  } cases[] = {
      {307, "", ""},
      {400, "\xEF\xBB\xBF<?xml version=\"1.0\"?><Error><Code>InvalidUri</Code><Message>No</Message></Error>",
       "InvalidUri"},
      {500, "<Page><Code>Other</Code></Page>", ""},
      {502, "Bad Gateway", ""},
      {600, huge, ""},
  };
  for (const auto& [status, body, azureCode] : cases) {
    const auto peer = std::make_shared<http::testkit::FakeTransport>();
    peer->Status = status;
    peer->Header = {{"Location", "https://elsewhere.test/"}};
    peer->Body = body;
    transport = peer;
    const Result<std::string> result = Upload(Key);
    // Only the 3 MiB body is longer than the 1 MiB that is kept. Comparing inside `EXPECT_TRUE`
    // spares a failing test from printing such texts.
    EXPECT_TRUE(lumeris::testkit::ErrorText(result) == text::Format("status %d: %s", status, body.substr(0, 1 << 20)))
        << status;
    EXPECT_EQ(RefusalOf(result).AzureCode, azureCode);
    // A single request shows that the 307 was not followed to its "Location".
    EXPECT_EQ(peer->Requests.size(), 1);
  }
}

TEST(SharedKey, SignsFirstValuesOfFieldsAndAllValuesOfTheQuery) {
  http::Request request =
      http::testkit::OutgoingRequest("get", "https://console.blob.core.windows.net/pictures/a?b=2&Z=z&b=1",
                                     {{"X-Ms-B", "first"},
                                      {"X-Ms-B", "second"},
                                      {"X-Ms-A", " a"},
                                      {"X-Other", "o"},
                                      {"Range", "r"},
                                      {"Content-MD5", "m"}});
  Auth{"console", Key}.SignRequest(request);
  // Eleven lines follow the method, empty but for "Content-MD5" and "Range". "X-Other" is left
  // out, the space in " a" is kept, and "get" is signed in capitals.
  const std::string toSign = "GET\n\n\n\nm\n\n\n\n\n\n\nr\nx-ms-a: a\nx-ms-b:first\n/console/pictures/a\nZ:z\nb:1,2";
  EXPECT_EQ(request.Header.Get("Authorization"),
            "SharedKey console:" +
                crypto::Base64Encode(crypto::Hmac(crypto::Algorithm::Sha256, "the key of the account", toSign)));
}

}  // namespace
}  // namespace lumeris::imguploader
