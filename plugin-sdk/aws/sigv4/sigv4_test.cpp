/*
 * Sends requests through the round tripper to a fake transport and looks at what arrived there and
 * what was logged. The fixture allows fixed keys and forbids assuming roles, so no credentials
 * service is asked. The cache of sources outlives each test, which is why the configurations must
 * differ between tests, and one test relies on that cache.
 */
#include "plugin-sdk/aws/sigv4/sigv4.h"

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/http/testkit/calls.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::sigv4 {
namespace {

using http::testkit::OutgoingRequest;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Tests change `config` and then call `Send`, which reads it at that moment.
class SigV4Test : public testing::Test {
 protected:
  // Makes a new round tripper for each request, so two calls have nothing in common but the
  // process's cache and the fake transport.
  Result<http::Response> Send(http::Request request, Opts opts = {}) {
    return MUST(New(config, next, opts))->RoundTrip(std::move(request));
  }

  const testkit::ScopedEnv providers{"AWS_AUTH_AllowedAuthProviders", "keys"};
  const testkit::ScopedEnv assumeRole{"AWS_AUTH_AssumeRoleEnabled", "false"};
  const std::shared_ptr<http::testkit::FakeTransport> next = std::make_shared<http::testkit::FakeTransport>();
  Config config{.AuthType = "keys",
                .Service = "es",
                .AccessKey = "id",
                .SecretKey = "secret-key",
                .SessionToken = "secret-token",
                .ExternalID = crypto::NewUuid(),  // Keeps the tests apart in the process's cache.
                .Region = "eu-west-1"};
};

// The caller's "Authorization" gives way to the signature, while both "Accept" values arrive
// without being named in "SignedHeaders".
TEST_F(SigV4Test, SignsAllButTheCallersFields) {
  const CancelScope ctx = Context::Background().WithCancel();
  http::Request request = OutgoingRequest("POST", "https://a.test/one%2Ctwo/_search",
                                          {{"Authorization", "Basic x"}, {"Accept", "a"}, {"Accept", "b"}});
  request.Body = std::make_shared<io::StringReader>("query");
  const testkit::CapturedLog log;
  ASSERT_OK(Send(request.WithContext(ctx), {.VerboseMode = true, .Log = &log}));

  const http::Request& sent = next->Requests.at(0);
  EXPECT_THAT(
      sent.Header.Values("Authorization"),
      ElementsAre(HasSubstr("/eu-west-1/es/aws4_request, SignedHeaders=host;x-amz-date;x-amz-security-token,")));
  EXPECT_THAT(sent.Header.Values("Accept"), ElementsAre("a", "b"));
  // The comma goes out plain; the canonical request in the log, checked below, has it as "%2C".
  EXPECT_EQ(sent.URL.RequestURI(), "/one,two/_search");
  EXPECT_EQ(sent.ContentLength, 5);
  EXPECT_EQ(MUST(io::ReadAll(*sent.Body)), "query");
  EXPECT_THAT(log.Lines().at(1), AllOf(HasSubstr("\n/one%2Ctwo/_search\n"), HasSubstr(crypto::Sha256Hex("query"))));

  // Cancelling the caller's context must reach the request that was passed on.
  ctx.Cancel();
  EXPECT_TRUE(sent.Context.IsDone());
}

// The first request is not verbose and must log nothing, so the three expected lines belong to the
// second.
TEST_F(SigV4Test, LogsOnlyWhenAskedAndNoSecrets) {
  const testkit::CapturedLog log;
  const auto request = OutgoingRequest("GET", "https://a.test",
                                       {{"Authorization", "secret"},
                                        {"Cookie", "a=secret"},
                                        {"X-ID-Token", "secret"},
                                        {"Proxy-Authorization", "secret"}});
  ASSERT_OK(Send(request, {.Log = &log}));
  ASSERT_OK(Send(request, {.VerboseMode = true, .Log = &log}));
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("stage=pre-signature"), HasSubstr("[AWS SigV4 log]"),
                                       HasSubstr("stage=post-signature")));
  // The fields above and the fixture's key and token all contain "secret", so one search finds any
  // of them. "Signature=" would give away an unmasked "Authorization" after signing.
  EXPECT_THAT(text::Join(log.Lines(), ""), AllOf(Not(HasSubstr("secret")), Not(HasSubstr("Signature="))));
}

TEST_F(SigV4Test, FailsWhatTheOperatorDoesNotAllow) {
  const http::Request request = OutgoingRequest("GET", "https://a.test");
  // An unknown type fails in `New`; the cases below get past it and fail when a request is sent.
  EXPECT_FAILS(New({.AuthType = "magic"}, next), "invalid auth type: magic");

  // "arn" is another name for the default type, and the message shows the type's own name.
  config.AuthType = "arn";
  EXPECT_FAILS(Send(request), R"(attempting to use an auth type for SigV4 that is not allowed: "default")");

  config.AuthType = "keys";
  config.AssumeRoleARN = "arn:aws:iam::1:role/x";
  EXPECT_FAILS(Send(request), "attempting to use assume role (ARN) for SigV4 which is not enabled");

  config.AssumeRoleARN = "";
  // The keys are allowed again and no role is set, so the failure comes from the credentials
  // themselves. Each change also alters the fingerprint, so no earlier source is reused.
  config.SecretKey = "";
  EXPECT_FAILS(Send(request), "static credentials are empty");
  // None of the failed requests may have reached the transport, signed or not.
  EXPECT_TRUE(next->Requests.empty());
}

TEST_F(SigV4Test, EqualConfigurationsShareTheirCredentials) {
  const http::Request request = OutgoingRequest("GET", "https://a.test");
  ASSERT_OK(Send(request));
  // Forbids "keys" from here on. The second request still succeeds, because its source is already
  // in the cache and isn't checked again.
  const testkit::ScopedEnv stricter("AWS_AUTH_AllowedAuthProviders", "default");
  EXPECT_OK(Send(request));
  // Another external ID gives another fingerprint, so a new source has to be made, and that meets
  // the stricter setting.
  config.ExternalID += "2";
  EXPECT_FAILS(Send(request), HasSubstr("not allowed"));
}

}  // namespace
}  // namespace lumeris::sigv4
