/*
 * Checks `Sign` against references from outside: signatures that AWS publishes, and those that
 * curl makes for a live request. A last test pins the canonical request itself, where a difference
 * is easier to read than in a hash. Credentials and times are fixed, except for curl, whose own
 * time is taken over.
 */
#include "plugin-sdk/aws/sigv4/signature.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"

namespace lumeris::sigv4 {
namespace {

using http::testkit::OutgoingRequest;

// The key pair of the published suite. Without a session token, "x-amz-security-token" must not
// turn up among the signed names.
const Credentials Example{.AccessKey = "AKIDEXAMPLE", .SecretKey = "wJalrXUtnFEMI/K7MDENG+bPxRfiCYEXAMPLEKEY"};

// 12:36:00 UTC, written with an offset so that the tests also cover the conversion.
Scope ExampleScope() {
  return {"service", "us-east-1", MUST(Time::Parse(layouts::RFC3339, "2015-08-30T14:36:00+02:00"))};
}

// In turn: an empty path that counts as "/", a default port that is dropped, a query that gets
// sorted, blanks that are collapsed, and a body with its content type.
TEST(Sign, AgreesWithThePublishedTestSuite) {
  const struct {
    std::string method, target;
    http::Header header;
    std::string body, names, signature;
  } cases[] = {
      {"GET", "", {}, "", "host;x-amz-date", "5fa00fa31553b73ebf1942676e86291e8372ff2a2260956d9b8aae1d763fbf31"},
      {"POST", ":443/", {}, "", "host;x-amz-date", "5da7c1a2acd57cee7505fc6676e4e544621c30862966e37dddb68e92efbe5d6b"},
      {"GET",
       "/?Param2=value2&Param1=value1",
       {},
       "",
       "host;x-amz-date",
       "b97d918cfa904a5beff61c982a1b6f458b799221646efd99d3219ec94cdf2500"},
      {"GET",
       "/",
       {{"My-Header1", " value1"}, {"My-Header2", " \"a   b   c\""}},
       "",
       "host;my-header1;my-header2;x-amz-date",
       "acc3ed3afb60bb290fc8d2dd0098b9911fcaa05412b367055dee359757a9c736"},
      {"POST",
       "/",
       {{"Content-Type", "application/x-www-form-urlencoded"}},
       "Param1=value1",
       "content-type;host;x-amz-date",
       "ff11897932ad3f4e8b18135d722051e5ac45fc38421b1da7b9d196a0fe09473a"},
  };
  for (const auto& example : cases) {
    // The target follows the host directly, so ":443/" adds a port and "" leaves the URL without a
    // path.
    auto request = OutgoingRequest(example.method, "https://example.amazonaws.com" + example.target, example.header);
    ASSERT_OK(Sign(request, example.body, Example, ExampleScope()));
    EXPECT_EQ(request.Header.Get("Authorization"),
              "AWS4-HMAC-SHA256 Credential=AKIDEXAMPLE/20150830/us-east-1/service/aws4_request, SignedHeaders=" +
                  example.names + ", Signature=" + example.signature);
  }
}

TEST(Sign, AgreesWithThePublishedExampleOfS3) {
  // "%24" must be signed as "%24"; escaped once more, as for other services, it would be "%2524"
  // and the signature would differ.
  auto request =
      OutgoingRequest("PUT", "https://examplebucket.s3.amazonaws.com/test%24file.text",
                      {{"Date", "Fri, 24 May 2013 00:00:00 GMT"}, {"X-Amz-Storage-Class", "REDUCED_REDUNDANCY"}});
  // The secret differs from that of `Example` in one character, "/" for "+", so the two can't be
  // merged.
  const Credentials credentials{.AccessKey = "AKIDEXAMPLE", .SecretKey = "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY"};
  const Scope scope{"s3", "us-east-1", MUST(Time::Parse(layouts::RFC3339, "2013-05-24T00:00:00Z"))};
  ASSERT_OK(Sign(request, "Welcome to Amazon S3.", credentials, scope));
  EXPECT_THAT(request.Header.Get("Authorization"),
              testing::EndsWith("Signature=98ad721746da40c64f1a55b78f14c238d841ea1380cd77a1b5971af0ece108bd"));
}

TEST(Sign, AgreesWithCurl) {
  // The server signs again what it received and compares the result with curl's field. It needs a
  // curl on the machine that knows `--aws-sigv4`.
  const http::testkit::TestServer peer([](http::ResponseWriter& writer, http::Request& received) {
    // Signs for the second that curl used; the server's own clock could be past it.
    const Time at = MUST(Time::Parse("%Y%m%dT%H%M%SZ", received.Header.Get("X-Amz-Date")));
    http::Request request = received;
    // `Sign` covers every field it finds, so those that curl sends but doesn't sign, such as
    // "User-Agent", have to go first.
    request.Header = {{"Content-Type", "application/json"}};
    MUST(Sign(request, MUST(io::ReadAll(*received.Body)), Example, {"es", "eu-west-1", at}));
    EXPECT_EQ(request.Header.Get("Authorization"), received.Header.Get("Authorization"));
    writer.Write("compared").Ignore();
  });
  // "--noproxy *" keeps a proxy in the environment from getting between curl and the local server.
  const testkit::Outcome curl =
      testkit::Run({{"curl", "--silent", "--noproxy", "*", "--aws-sigv4", "aws:amz:eu-west-1:es", "--user",
                     Example.AccessKey + ":" + Example.SecretKey, "--header", "Content-Type: application/json",
                     "--data", R"({"size":0})", peer.URL() + "/logs/_search?a=1&b=x%20y"}});
  // Shows that the handler ran to its end; without this, a request that never arrived would pass.
  EXPECT_EQ(curl.Output, "compared");
}

// The query covers "+" as a space, ";" as part of a value, a name without "=", a repeated name and
// a lower-case escape. "%2A" comes before "x%20y" because equal names are ordered by value.
TEST(Sign, EscapesThePathOnceMoreAndSendsTheQueryAsSigned) {
  auto request = OutgoingRequest("GET", "http://a.test/a%20b/c:d?q=x+y;z&a-b=1&a&q=%2a");
  EXPECT_THAT(MUST(Sign(request, "", Example, ExampleScope())).CanonicalRequest,
              testing::StartsWith("GET\n/a%2520b/c%3Ad\na=&a-b=1&q=%2A&q=x%20y%3Bz\n"));
  // The path goes out as it was given, escaped once; only the query is rewritten to its signed
  // form.
  EXPECT_EQ(request.URL.RequestURI(), "/a%20b/c:d?a=&a-b=1&q=%2A&q=x%20y%3Bz");

  // "zz" aren't hex digits, so unescaping fails and `Sign` passes the error on.
  request.URL.RawQuery = "q=%zz";
  EXPECT_FALSE(Sign(request, "", Example, ExampleScope()).Ok());
}

}  // namespace
}  // namespace lumeris::sigv4
