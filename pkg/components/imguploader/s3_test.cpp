#include "pkg/components/imguploader/s3.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/components/imguploader/testkit/fixture.h"
#include "plugin-sdk/aws/sigv4/signature.h"

namespace lumeris::imguploader {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;

const std::string Bucket = "\nbucket = pictures\nregion = eu-west-1\n";
const std::string Keys = "\naccess_key = S3RVER\nsecret_key = S3RVER\n";
constexpr size_t FileNameLength = 24;

/// The metadata service of an instance, and a token service that names role, session and token in the access key.
void ServeCredentials(http::ResponseWriter& writer, http::Request& request) {
  if (request.URL.Path == "/sts") {
    const url::Values call = MUST(url::ParseQuery(MUST(io::ReadAll(*request.Body))));
    MUST(writer.Write(text::Format(
        R"(<AssumeRoleWithWebIdentityResponse xmlns="https://sts.amazonaws.com/doc/2011-06-15/">
             <AssumeRoleWithWebIdentityResult><Credentials>
               <AccessKeyId>%s-%s-%s</AccessKeyId><SecretAccessKey>s</SecretAccessKey>
               <SessionToken>web</SessionToken><Expiration>2100-01-01T00:00:00Z</Expiration>
             </Credentials></AssumeRoleWithWebIdentityResult>
           </AssumeRoleWithWebIdentityResponse>)",
        call.Get("RoleArn"), call.Get("RoleSessionName"), call.Get("WebIdentityToken"))));
  } else if (request.URL.Path.ends_with("/console")) {
    MUST(writer.Write(R"({"AccessKeyId":"instance","SecretAccessKey":"s","Expiration":"2100-01-01T00:00:00Z"})"));
  } else {
    MUST(writer.Write("console"));
  }
}

class S3Test : public testkit::UploaderTest {
 protected:
  S3Test() { transport = peer; }

  Result<std::string> Upload(std::string_view keys) const {
    return MUST(NewUploader("s3", keys))->Upload({}, imagePath);
  }

  /// The access key with which an upload is signed.
  std::string SignerOf(std::string_view keys) const {
    MUST(Upload(keys));
    return std::string(text::Cut(text::Cut(peer->Requests.back().Header.Get("Authorization"), "=").After, "/").Before);
  }

  const std::shared_ptr<http::testkit::FakeTransport> peer = std::make_shared<http::testkit::FakeTransport>();
};

TEST_F(S3Test, AnImageReachesS3rverAndComesBack) {
  const int port = lumeris::testkit::FreePort();
  lumeris::testkit::Process s3rver(
      {{"node", "node_modules/.bin/s3rver", "--silent", "--address", "127.0.0.1", "--port", std::to_string(port),
        "--directory", folder / "s3", "--configure-bucket", "pictures"}});
  s3rver.AwaitOutput("listening");

  transport = nullptr;
  const std::string endpoint = text::Format("http://127.0.0.1:%d", port);
  const std::string own =
      MUST(Upload("path_style_access = true\npath = a b+ü\nendpoint = " + endpoint + Bucket + Keys));
  EXPECT_THAT(own, MatchesRegex(endpoint + R"(/pictures/a%20b%2B%C3%BC/[0-9A-Za-z]{20}\.png)"));
  ExpectServesImage(own);

  LeadTo(port);
  ExpectServesImage(MUST(Upload(Bucket + Keys)));
  EXPECT_FAILS(Upload("bucket = missing\nregion = eu-west-1" + Keys),
               "S3 answered 404 Not Found: NoSuchBucket: The specified bucket does not exist");
  EXPECT_FAILS(Upload(Bucket + "access_key = stranger\nsecret_key = s"), HasSubstr("InvalidAccessKeyId"));
}

TEST_F(S3Test, AddressesTheBucket) {
  const std::pair<std::string, std::string> cases[] = {
      {Bucket, "https://pictures.s3.eu-west-1.amazonaws.com/"},
      {Bucket + "path = a/b/\npath_style_access = perhaps", "https://pictures.s3.eu-west-1.amazonaws.com/a/b/"},
      {Bucket + "path = a\npath_style_access = true", "https://s3.eu-west-1.amazonaws.com/pictures/a/"},
      {Bucket + "bucket_url = https://other.s3.amazonaws.com", "https://pictures.s3.eu-west-1.amazonaws.com/"},
      {"bucket = pictures\nbucket_url = https://other.s3.amazonaws.com", "https://other.s3.amazonaws.com/"},
      {"region = eu-west-1\nbucket_url = https://s3.amazonaws.com/other/", "https://s3.amazonaws.com/other/"},
      {"bucket = pictures\nregion = cn-north-1", "https://pictures.s3.cn-north-1.amazonaws.com.cn/"},
      {"bucket = my.pictures\nregion = us-east-1", "https://s3.amazonaws.com/my.pictures/"},
      {"bucket = Old_Pictures\nregion = us-east-1", "https://s3.amazonaws.com/Old_Pictures/"},
      {Bucket + "endpoint = store.test:9000", "https://pictures.store.test:9000/"},
      {Bucket + "endpoint = http://store.test/s3/\npath_style_access = true", "http://store.test/s3/pictures/"},
  };
  for (const auto& [keys, want] : cases) {
    const std::string url = MUST(Upload(keys + Keys));
    EXPECT_EQ(url.substr(0, url.size() - FileNameLength), want);
    EXPECT_EQ(peer->Requests.back().URL.String(), url);
  }
  EXPECT_FAILS(Upload("bucket_url = https://s3.amazonaws.com/" + Keys), "the name of the S3 bucket is empty");
}

// s3rver checks no signature and keeps no access list.
TEST_F(S3Test, SignsAPublicImageForTheBucketsRegion) {
  ASSERT_OK(Upload(Bucket + "access_key = id\nsecret_key = secret"));
  const http::Request& sent = peer->Requests.at(0);
  http::Request want = http::testkit::OutgoingRequest("PUT", sent.URL.String(),
                                                      {{"Content-Type", "image/png"}, {"X-Amz-Acl", "public-read"}});
  ASSERT_OK(sigv4::Sign(want, image, {"id", "secret"}, {"s3", "eu-west-1", clock.Now()}));
  EXPECT_EQ(sent.Header.Get("Authorization"), want.Header.Get("Authorization"));
}

TEST_F(S3Test, ARedirectHasStoredNothing) {
  peer->Status = 301;
  peer->Header = {{"Location", "https://elsewhere.test/"}};
  EXPECT_FAILS(Upload(Bucket + Keys), testing::StartsWith("S3 answered"));
  EXPECT_EQ(peer->Requests.size(), 1);
}

TEST_F(S3Test, TakesTheFirstCredentialsThatItGets) {
  for (const char* name : {"AWS_ACCESS_KEY_ID", "AWS_SESSION_TOKEN", "AWS_WEB_IDENTITY_TOKEN_FILE", "AWS_PROFILE",
                           "AWS_REGION", "AWS_CONTAINER_CREDENTIALS_RELATIVE_URI"}) {
    SetEnv(name, std::nullopt);
  }
  const http::testkit::TestServer aws(ServeCredentials);
  SetEnv("AWS_ENDPOINT_URL_STS", aws.URL() + "/sts");
  SetEnv("AWS_EC2_METADATA_SERVICE_ENDPOINT", aws.URL());
  SetEnv("AWS_SHARED_CREDENTIALS_FILE",
         folder.Write("credentials", "[default]\naws_access_key_id = file\naws_secret_access_key = s\n"));

  SetEnv("AWS_EC2_METADATA_DISABLED", "true");
  EXPECT_FAILS(Upload(Bucket), testing::StartsWith("no AWS credentials found"));
  EXPECT_TRUE(peer->Requests.empty());

  SetEnv("AWS_EC2_METADATA_DISABLED", std::nullopt);
  SetEnv("AWS_WEB_IDENTITY_TOKEN_FILE", folder / "token");
  EXPECT_EQ(SignerOf(Bucket), "instance");

  // The address of the container's role is fixed, so a malformed path keeps the test from sending anything there.
  SetEnv("AWS_CONTAINER_CREDENTIALS_RELATIVE_URI", "/%zz");
  EXPECT_FAILS(Upload(Bucket), AllOf(HasSubstr(folder / "token"), HasSubstr("the container's role")));

  folder.Write("token", "jwt\n");
  SetEnv("AWS_ROLE_ARN", "role");
  SetEnv("AWS_ROLE_SESSION_NAME", "session");
  EXPECT_EQ(SignerOf(Bucket), "role-session-jwt");
  EXPECT_EQ(peer->Requests.back().Header.Get("X-Amz-Security-Token"), "web");

  SetEnv("AWS_ACCESS_KEY_ID", "environment");
  SetEnv("AWS_SECRET_ACCESS_KEY", "s");
  EXPECT_EQ(SignerOf(Bucket + "access_key = half"), "environment");
  EXPECT_EQ(SignerOf(Bucket + Keys), "S3RVER");
}

TEST(BucketURL, GivesRegionAndBucket) {
  const struct {
    std::string_view URL, Region, Bucket;
  } cases[] = {
      {"https://pictures.s3.amazonaws.com", "us-east-1", "pictures"},
      {"http://my.s3.pictures.s3-eu-west-1.amazonaws.com/ignored", "eu-west-1", "my.s3.pictures"},
      {"https://s3.amazonaws.com/pictures", "us-east-1", "pictures"},
      {"see https://s3-us-west-2.amazonaws.com/my.pictures", "us-west-2", "my.pictures"},
      {"https://s3.amazonaws.com/", "us-east-1", ""},
  };
  for (const auto& [url, region, bucket] : cases) {
    const S3Info info = MUST(GetRegionAndBucketFromUrl(url));
    EXPECT_EQ(info.Region, region) << url;
    EXPECT_EQ(info.Bucket, bucket) << url;
  }
  for (const std::string_view url :
       {"", "https://pictures.s3.eu-west-1.amazonaws.com", "https://s3.eu-west-1.amazonaws.com/pictures",
        "https://s3.amazonaws.com", "pictures.s3.amazonaws.com"}) {
    EXPECT_FAILS(GetRegionAndBucketFromUrl(url), "could not find bucket setting for image.uploader.s3") << url;
  }
}

}  // namespace
}  // namespace lumeris::imguploader
