#include "pkg/util/proxyutil/proxyutil.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/recorder.h"
#include "base/http/transport.h"
#include "base/net/errors.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/util/proxyutil/reverse_proxy.h"

namespace lumeris::proxyutil {
namespace {

using http::testkit::IncomingRequest;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(PrepareProxyRequest, RebuildsTheForwardingFields) {
  const struct {
    http::Header header;
    std::string remote, expected;
  } cases[] = {
      {{{"X-Forwarded-Host", "a"}, {"X-Forwarded-Port", "1"}, {"X-Forwarded-Proto", "b"}}, "[::1]:5555", "::1"},
      {{{"X-Forwarded-For", "10.0.0.1"}, {"X-Forwarded-For", "lost"}}, "10.0.0.2:5555", "10.0.0.1, 10.0.0.2"},
      {{{"X-Forwarded-For", ""}}, "10.0.0.2", "10.0.0.2"},
      {{{"X-Forwarded-For", "10.0.0.1"}}, "", "10.0.0.1"},
  };
  for (const auto& example : cases) {
    http::Request request{.Header = example.header, .RemoteAddr = example.remote};
    PrepareProxyRequest(request);
    EXPECT_EQ(request.Header, (http::Header{{"X-Forwarded-For", example.expected}}));
  }
}

TEST(ClearCookieHeader, KeepsWhatIsNamedAndNotSkipped) {
  http::Request request{.Header = {{"Cookie", "b=1; a=\"x y\"; c=3"}, {"Cookie", "b=2; d=4"}}};
  ClearCookieHeader(request, {"a", "b", "c"}, {"c"});
  EXPECT_THAT(request.Header.Values("Cookie"), ElementsAre("a=\"x y\"; b=2"));
  ClearCookieHeader(request, {}, {});
  EXPECT_FALSE(request.Header.Has("Cookie"));

  request.Header.Set("Cookie", "renderKey=k; a=1");
  ClearCookieHeader(request, {"renderKey", "a"}, {});
  EXPECT_THAT(request.Header.Values("Cookie"), ElementsAre("a=1"));
}

class NewReverseProxyTest : public testing::Test {
 protected:
  static http::Direction Direct(http::Request& request) {
    request.Header.Add("Authorization", "the data source's");
    request.Header.Add("Origin", "the director's");
    return http::Direction::Forward;
  }

  http::testkit::Recorder Serve(const http::Request& request, http::ReverseProxy::ModifyResponseFunc modify) {
    http::testkit::Recorder recorder;
    NewReverseProxy(log::New("proxy"), Direct, {WithTransport(upstream), WithModifyResponse(std::move(modify))})
        .ServeHTTP(recorder, request);
    return recorder;
  }

  static Result<> Unchanged(http::Response&) { return {}; }

  const std::shared_ptr<http::testkit::FakeTransport> upstream = std::make_shared<http::testkit::FakeTransport>();
};

TEST_F(NewReverseProxyTest, WithholdsTheCallersSecretsAndTheUpstreamsCookies) {
  http::Request request = IncomingRequest(
      "GET", "/",
      {{"Authorization", "the caller's"}, {"X-Jwt", "a"}, {"Referer", "b"}, {"X-Forwarded-For", "10.0.0.1"}});
  request.Context = contexthandler::WithAuthHTTPHeader(request.Context, "Authorization");
  const Context later = contexthandler::WithAuthHTTPHeader(request.Context, "x-jwt");
  upstream->Header = {{"Set-Cookie", "a=1"}, {"Content-Security-Policy", "default-src *"}};
  upstream->Body = "data";

  const http::testkit::Recorder answer = Serve(request, [](http::Response& response) -> Result<> {
    response.Header.Add("Set-Cookie", "b=2");
    response.StatusCode = http::StatusAccepted;
    return {};
  });
  EXPECT_EQ(upstream->Requests.at(0).Header, (http::Header{{"Authorization", "the data source's"},
                                                           {"X-Forwarded-For", "10.0.0.1, 192.0.2.1"},
                                                           {"User-Agent", ""}}));
  EXPECT_EQ(answer.Status, http::StatusAccepted);
  EXPECT_FALSE(answer.Sent.Has("Set-Cookie"));
  EXPECT_THAT(answer.Sent.Values("Content-Security-Policy"), ElementsAre("sandbox"));
  EXPECT_EQ(answer.Body, "data");
}

TEST_F(NewReverseProxyTest, TurnsFailuresIntoStatuses) {
  const Error slowDial = net::NewOpError("dial", "tcp", "db:80", net::ErrTimeout);
  const struct {
    Error failure;
    int status;
    std::string record;
  } cases[] = {
      {errors::Format("signing: %w", ErrCanceled), 499, R"(level=debug msg="Proxy request cancelled by client")"},
      {slowDial, 504, R"(level=error msg="Proxy request timed out" err="dial tcp db:80: i/o timeout")"},
      {errors::Of(http::TimeoutError{"slow"}), 504, R"(msg="Proxy request timed out")"},
      {ErrDeadlineExceeded, 504, R"(msg="Proxy request timed out")"},
      {errors::Format("token: %w", slowDial), 502, R"(msg="Proxy request failed")"},
      {errors::New("refused"), 502, R"(level=error msg="Proxy request failed" err=refused)"},
  };
  for (const auto& example : cases) {
    const testkit::LogCapture capture;
    upstream->Failure = example.failure;
    const http::testkit::Recorder answer = Serve(IncomingRequest("GET", "/"), Unchanged);
    EXPECT_EQ(answer.Status, example.status);
    EXPECT_EQ(answer.Body, "");
    EXPECT_THAT(capture.Lines(), ElementsAre(HasSubstr(example.record)));
  }
  upstream->Failure.reset();
  EXPECT_EQ(Serve(IncomingRequest("GET", "/"), [](http::Response&) { return errors::New("unfit"); }).Status, 502);
}

TEST_F(NewReverseProxyTest, LogsTheProxysComplaints) {
  const testkit::LogCapture capture;
  NewReverseProxy(log::New("proxy"), Direct).ErrorLog("trouble\n");
  EXPECT_THAT(capture.Lines(), ElementsAre(R"(logger=proxy level=error msg="Proxy request error" error=trouble)"));
}

}  // namespace
}  // namespace lumeris::proxyutil
