#include "base/http/client.h"

#include "base/http/client/credentials.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/raw_server.h"
#include "base/net/errors.h"
#include "base/testkit/expect.h"

namespace lumeris::http {
namespace {

using testkit::BodyOf;
using testkit::OutgoingRequest;

/// Redirects the first request, and answers the second with 200.
class RedirectTest : public testing::Test {
 protected:
  Client RedirectedTo(int status, std::string_view location) {
    peer = std::make_shared<testkit::FakeTransport>();
    peer->Status = status;
    peer->Header.Set("Location", location);
    return {.Transport = RoundTripperFunc([this](Request request) {
              request.Header.Add("X-Middleware", "once");
              Result<Response> response = peer->RoundTrip(std::move(request));
              peer->Status = StatusOK;
              return response;
            })};
  }

  std::shared_ptr<testkit::FakeTransport> peer;
};

TEST_F(RedirectTest, RepeatsTheRequestAsTheStatusAsks) {
  const struct {
    int status;
    std::string_view method, nextMethod, nextBody;
  } cases[] = {
      {301, "POST", "GET", ""},  {302, "PUT", "GET", ""},       {303, "POST", "GET", ""},
      {302, "HEAD", "HEAD", ""}, {307, "POST", "POST", "body"}, {308, "PUT", "PUT", "body"},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.status);
    const Request request = OutgoingRequest(example.method, "http://a.test/x/y?q", {{"Content-Type", "a/b"}}, "body");
    ASSERT_OK(io::ReadAll(*request.Body));  // As the first exchange would.
    EXPECT_EQ(RedirectedTo(example.status, "../z").Do(request)->StatusCode, StatusOK);

    const Request& next = peer->Requests.at(1);
    EXPECT_EQ(next.Method, example.nextMethod);
    EXPECT_EQ(next.URL.String(), "http://a.test/z");
    EXPECT_EQ(next.Body ? MUST(io::ReadAll(*next.Body)) : "", example.nextBody);
    EXPECT_EQ(next.ContentLength, std::ssize(example.nextBody));
    EXPECT_EQ(next.Header.Has("Content-Type"), !example.nextBody.empty());
    EXPECT_EQ(next.Header.Values("X-Middleware").size(), 1);
  }
}

TEST_F(RedirectTest, KeepsCredentialsWithTheirServer) {
  const struct {
    std::string_view from, to;
    bool kept;
  } cases[] = {
      {"http://a.test/", "/b", true},
      {"http://a.test/", "http://A.test:80/b", true},
      {"http://a.test/", "https://a.test/b", true},
      {"https://a.test/", "http://a.test/b", false},
      {"http://a.test/", "http://a.test:81/b", false},
      {"http://a.test/", "//sub.a.test/b", false},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.to);
    Request request =
        OutgoingRequest("GET", example.from, {{"Authorization", "x"}, {"Cookie", "a=1"}, {"Accept", "y"}});
    request.Host = "virtual.test";
    ASSERT_OK(RedirectedTo(302, example.to).Do(request));
    const Request& next = peer->Requests.at(1);
    EXPECT_EQ(next.Header.Has("Authorization"), example.kept);
    EXPECT_EQ(next.Header.Has("Cookie"), example.kept);
    EXPECT_EQ(!next.Host.empty(), example.kept);
    EXPECT_EQ(next.Context.Value(LeftServerKey) != nullptr, !example.kept);
    EXPECT_TRUE(next.Header.Has("Accept"));
  }
}

TEST_F(RedirectTest, SendsTheURLsUserOnlyToItsHost) {
  ASSERT_OK(RedirectedTo(302, "http://b.test/").Get({}, "http://me:p%40ss@a.test/"));
  EXPECT_EQ(peer->Requests.at(0).BasicAuth(), (Credentials{"me", "p@ss"}));
  EXPECT_EQ(peer->Requests.at(1).BasicAuth(), std::nullopt);
}

TEST_F(RedirectTest, AnswersWithARedirectThatItCannotOrMayNotFollow) {
  EXPECT_EQ(RedirectedTo(302, "").Get({}, "http://a.test/")->StatusCode, 302);
  EXPECT_EQ(RedirectedTo(304, "/b").Get({}, "http://a.test/")->StatusCode, 304);

  Request streamed = OutgoingRequest("POST", "http://a.test/");
  streamed.Body = std::make_shared<io::StringReader>("once");
  EXPECT_EQ(RedirectedTo(307, "/b").Do(streamed)->StatusCode, 307);

  Client staying = RedirectedTo(302, "/b");
  staying.FollowRedirects = false;
  EXPECT_EQ(staying.Post({}, "http://a.test/", "a/b", "body")->StatusCode, 302);
}

TEST(Client, GivesUpAfterTenRedirectsAndHidesThePassword) {
  const auto peer = std::make_shared<testkit::FakeTransport>();
  peer->Status = StatusFound;
  peer->Header.Set("Location", "/again");
  const Result<Response> response = Client{.Transport = peer}.Get({}, "http://me:secret@a.test/");
  EXPECT_FAILS(response, ErrTooManyRedirects);
  EXPECT_FAILS(response, R"(GET "http://me:xxxxx@a.test/again": stopped after 10 redirects)");
  EXPECT_EQ(peer->Requests.size(), 11);

  EXPECT_FAILS(Client{}.Get({}, "me:secret@a.test:80/"), R"(GET "a.test:80/": unsupported protocol scheme "me")");

  peer->Header.Set("Location", "http://[");
  EXPECT_FAILS(Client{.Transport = peer}.Get({}, "http://a.test/"), testing::HasSubstr("invalid Location header"));
}

TEST(Client, TimeLimitEndsTheWaitForASilentServer) {
  const testkit::RawServer silent;
  const Result<Response> response = Client{.Timeout = 1ms}.Get({}, silent.URL());
  EXPECT_FAILS(response, ErrDeadlineExceeded);
  EXPECT_TRUE(net::IsTimeout(response.Err()));
}

TEST(Client, TimeLimitRunsForAsLongAsTheBodyIsHeld) {
  const auto peer = std::make_shared<testkit::FakeTransport>();
  {
    const Result<Response> response = Client{.Transport = peer, .Timeout = 1h}.Get({}, "http://a.test/");
    EXPECT_OK(BodyOf(response));
    EXPECT_NE(peer->Requests.at(0).Context.Deadline(), Never);
    EXPECT_OK(peer->Requests.at(0).Context.Check());
  }
  EXPECT_TRUE(peer->Requests.at(0).Context.IsDone());
}

}  // namespace
}  // namespace lumeris::http
