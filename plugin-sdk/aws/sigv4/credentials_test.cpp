/*
 * Runs the sources against a local server that plays the instance, container and token services,
 * with files in a temporary folder. The server and the files put the origin into the access key,
 * so one string shows which source answered. The fixture points the environment variables at both,
 * and a test adds more with Set. The caching tests move a manual clock instead of waiting.
 */
#include "plugin-sdk/aws/sigv4/credentials.h"

#include <list>

#include "base/http/reply.h"
#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::sigv4 {
namespace {

using testing::AllOf;
using testing::HasSubstr;

std::string AsJSON(std::string_view key) {
  return text::Format(R"({"AccessKeyId":"%s","SecretAccessKey":"s","Token":"t","Expiration":"2030-01-02T03:04:05Z"})",
                      key);
}

/// Names the action, the role and the caller in the access key.
void ServeTokens(http::ResponseWriter& writer, http::Request& request) {
  const url::Values call = MUST(url::ParseQuery(MUST(io::ReadAll(*request.Body))));
  if (call.Get("RoleArn") == "forbidden") {
    http::ReplyError(writer, "<Error><Code>AccessDenied</Code><Message>Not you</Message></Error>", 403);
    return;
  }
  // A call carries either a token or a signature, so the last two parts can stand side by side:
  // "AssumeRoleWithWebIdentity web jwt" has the token, "AssumeRole reader AWS4-HMAC-SHA256 ..."
  // the signature.
  MUST(writer.Write(text::Format(
      "<Credentials>\n<AccessKeyId>%s %s %s%s</AccessKeyId><SecretAccessKey>s</SecretAccessKey>"
      "<SessionToken>t</SessionToken><Expiration>2030-01-02T03:04:05.123Z</Expiration></Credentials>",
      call.Get("Action"), call.Get("RoleArn"), call.Get("WebIdentityToken"), request.Header.Get("Authorization"))));
}

/// The services of an instance and of a container, and the token service.
void ServeAWS(http::ResponseWriter& writer, http::Request& request) {
  const std::string& path = request.URL.Path;
  const bool inSession = request.Header.Get("X-Aws-Ec2-Metadata-Token") == "session";
  if (path == "/sts") {
    ServeTokens(writer, request);
  } else if (path == "/container" && request.Header.Get("Authorization") == "pod") {
    MUST(writer.Write(AsJSON("container")));
  } else if (path == "/latest/api/token" && request.Method == "PUT") {
    MUST(writer.Write("session"));
  } else if (path == "/latest/meta-data/iam/security-credentials/" && inSession) {
    // The next request must ask for "console" without this line break, or its path fits no branch
    // and gets the not-found reply.
    MUST(writer.Write("console\n"));
  } else if (path == "/latest/meta-data/iam/security-credentials/console" && inSession) {
    MUST(writer.Write(AsJSON("instance")));
  } else {
    http::ReplyNotFound(writer, request);
  }
}

class CredentialsTest : public testing::Test {
 protected:
  CredentialsTest() {
    // An empty value counts as unset, so the machine's own AWS settings stay out of the tests. The
    // secret key needs no entry, as the environment is passed over when either key is empty.
    for (const char* name : {"AWS_ACCESS_KEY_ID", "AWS_PROFILE", "AWS_WEB_IDENTITY_TOKEN_FILE",
                             "AWS_EC2_METADATA_DISABLED", "AWS_CONTAINER_CREDENTIALS_RELATIVE_URI",
                             "AWS_CONTAINER_CREDENTIALS_FULL_URI", "AWS_CONTAINER_AUTHORIZATION_TOKEN_FILE"}) {
      Set(name, "");
    }
    Set("AWS_SHARED_CREDENTIALS_FILE", folder / "credentials");
    Set("AWS_EC2_METADATA_SERVICE_ENDPOINT", aws.URL());
    Set("AWS_ENDPOINT_URL_STS", aws.URL() + "/sts");
  }

  ~CredentialsTest() override {
    // A variable may be set twice, as AWS_PROFILE is, so the settings are undone in reverse;
    // otherwise the constructor's value could outlast the test. A list doesn't promise that order
    // when it is destroyed.
    while (!environment.empty()) {
      environment.pop_back();
    }
  }

  void Set(std::string name, std::string value) { environment.emplace_back(std::move(name), std::move(value)); }

  static std::string KeyOf(const CredentialSource& source) { return MUST(source(Context::Background())).AccessKey; }

  const testkit::TempFolder folder;
  const http::testkit::TestServer aws{ServeAWS};
  std::list<testkit::ScopedEnv> environment;
};

TEST_F(CredentialsTest, TheDefaultIsTheFirstThatIsThere) {
  // One source serves the whole test and looks everything up anew at each call. The steps go from
  // the last choice to the first, so the file, the web identity and the environment each have to
  // win over what is still in place.
  const CredentialSource source = DefaultCredentials("eu-west-1");
  const Credentials instance = MUST(source({}));
  EXPECT_EQ(instance.AccessKey, "instance");
  EXPECT_EQ(instance.SessionToken, "t");
  EXPECT_EQ(instance.Expires.Year(), 2030);

  Set("AWS_EC2_METADATA_DISABLED", "true");
  EXPECT_FAILS(source({}), HasSubstr("no AWS credentials found"));

  Set("AWS_CONTAINER_CREDENTIALS_FULL_URI", aws.URL() + "/container");
  Set("AWS_CONTAINER_AUTHORIZATION_TOKEN", "pod");
  EXPECT_EQ(KeyOf(source), "container");

  folder.Write("credentials", "[default]\naws_access_key_id = file\naws_secret_access_key = s\n");
  EXPECT_EQ(KeyOf(source), "file");

  Set("AWS_WEB_IDENTITY_TOKEN_FILE", folder.Write("token", "jwt\n"));
  Set("AWS_ROLE_ARN", "web");
  EXPECT_EQ(KeyOf(source), "AssumeRoleWithWebIdentity web jwt");

  Set("AWS_ACCESS_KEY_ID", "environment");
  Set("AWS_SECRET_ACCESS_KEY", "s");
  EXPECT_EQ(KeyOf(source), "environment");
}

TEST_F(CredentialsTest, ProfilesOfTheSharedFile) {
  folder.Write("credentials",
               "[default]\naws_access_key_id = first\naws_secret_access_key = s\n"
               "[other]\naws_access_key_id = second\naws_secret_access_key = s\n");
  EXPECT_EQ(KeyOf(SharedFileCredentials("other")), "second");
  EXPECT_FAILS(SharedFileCredentials("third")({}),
               R"(the shared credentials file has no keys for the profile "third")");
  Set("AWS_PROFILE", "other");
  EXPECT_EQ(KeyOf(SharedFileCredentials("")), "second");
}

TEST_F(CredentialsTest, TheSharedFileIsReadAgainAndStaysInUseWhileItCannotBe) {
  const auto write = [&](std::string_view key) {
    folder.Write("credentials", text::Format("[default]\naws_access_key_id = %s\naws_secret_access_key = s\n", key));
  };
  testkit::ManualClock clock;
  for (const CredentialSource& source : {SharedFileCredentials(""), DefaultCredentials("eu-west-1")}) {
    const CredentialSource cached = Cached(source, 1min, clock);
    write("first");
    EXPECT_EQ(KeyOf(cached), "first");
    write("second");
    // These keys have no expiry, so the margin plays no part and the minute counts: at 59 seconds
    // the cache still answers, at 60 the file is read again.
    clock.Advance(59s);
    EXPECT_EQ(KeyOf(cached), "first");
    clock.Advance(1s);
    EXPECT_EQ(KeyOf(cached), "second");
    // Without a secret key the read fails. After another minute the cache asks again and gets
    // "second" from the source's last good read.
    folder.Write("credentials", "[default]\naws_access_key_id = half");
    clock.Advance(1min);
    EXPECT_EQ(KeyOf(cached), "second");
  }
}

TEST_F(CredentialsTest, AssumesARoleWithItsOwnCredentials) {
  const CredentialSource own = InstanceRoleCredentials();
  // The signature names the key of the instance role, which shows whose credentials signed the
  // call, and then the region and the service.
  EXPECT_THAT(
      KeyOf(AssumedRoleCredentials(own, "reader", "eu-west-1")),
      AllOf(HasSubstr("AssumeRole reader AWS4-HMAC-SHA256 Credential=instance/"), HasSubstr("/eu-west-1/sts/")));
  EXPECT_FAILS(AssumedRoleCredentials(own, "forbidden", "")({}),
               R"(failed to assume the role "forbidden": 403 Forbidden: AccessDenied: Not you)");
  EXPECT_FAILS(AssumedRoleCredentials(own, "reader", "evil.test/")({}), HasSubstr("invalid region"));
}

TEST(CachedCredentials, AreRenewedBeforeTheyExpireAndFailuresAreNotKept) {
  testkit::ManualClock clock;
  int fetches = 0;
  const auto fetch = [&](const Context&) -> Result<Credentials> {
    // The first fetch fails, and the second call has to fetch again although the clock has not
    // moved.
    if (++fetches == 1) {
      return errors::New("not yet");
    }
    return Credentials{.Expires = clock.Now() + 1h};
  };
  // The credentials live for an hour and the margin is 15 minutes, so they are due at 45 minutes:
  // the call at 44 adds no fetch, the one at 45 makes the third.
  const CredentialSource cached = Cached(fetch, 15min, clock);
  EXPECT_FAILS(cached({}), "not yet");
  EXPECT_OK(cached({}));
  clock.Advance(44min);
  EXPECT_OK(cached({}));
  EXPECT_EQ(fetches, 2);
  clock.Advance(1min);
  EXPECT_OK(cached({}));
  EXPECT_EQ(fetches, 3);
}

}  // namespace
}  // namespace lumeris::sigv4
