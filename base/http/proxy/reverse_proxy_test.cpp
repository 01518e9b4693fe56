#include "base/http/proxy/reverse_proxy.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/recorder.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::http {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view HeadEnd = "\r\n\r\n";
constexpr std::string_view Get = "GET / HTTP/1.1\r\nHost: front\r\n\r\n";
constexpr std::string_view ChunkedHead = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";

/// The test plays both the browser and the upstream server.
class ReverseProxyTest : public testing::Test {
 protected:
  Direction Direct(Request& request) const {
    request.URL.Scheme = "http";
    request.URL.Host = upstream.Address();
    request.Header.Set("X-User", "me");
    return Direction::Forward;
  }

  /// Starts the proxy as it is set up by now, and sends it a request.
  testkit::RawClient& Browse(std::string_view request) {
    front.emplace([this](ResponseWriter& writer, Request& incoming) { proxy.ServeHTTP(writer, incoming); });
    browser.emplace(front->Address());
    browser->Send(request);
    return *browser;
  }

  std::string NextLogLine() { return MUST(logged.Receive(Context::Background().WithTimeout(1min))); }

  lumeris::testkit::ManualClock clock;
  tasks::Queue<std::string> logged{8};
  testkit::RawServer upstream;
  ReverseProxy proxy{.Director = [this](Request& request) { return Direct(request); },
                     .Transport = NewTransport({.DisableCompression = true}),
                     .ErrorLog = [this](std::string_view line) { logged.Offer(std::string(line)); },
                     .Clock = &clock};
  std::optional<testkit::TestServer> front;
  std::optional<testkit::RawClient> browser;
};

TEST_F(ReverseProxyTest, PassesOnAllButTheHopByHopFields) {
  Browse(
      "POST /a%2Fb?q=1 HTTP/1.1\r\nHost: front\r\nConnection: X-Hop, X-User\r\nX-Hop: 1\r\nKeep-Alive: 5\r\n"
      "TE: trailers\r\nProxy-Authorization: x\r\nUpgrade: h2c\r\nX-Forwarded-For: a\r\nX-Forwarded-For: b\r\n"
      "Content-Length: 4\r\n\r\nbody");
  auto peer = upstream.Accept();
  // The browser can't take the director's field away by naming it.
  EXPECT_EQ(peer->ReadThrough("body"),
            "POST /a%2Fb?q=1 HTTP/1.1\r\nHost: front\r\nX-User: me\r\nX-Forwarded-For: a, b, 127.0.0.1\r\n"
            "Content-Length: 4\r\n\r\nbody");

  peer->Send(
      "HTTP/1.1 302 Found\r\nDate: then\r\nLocation: /b\r\nConnection: X-Hop\r\nX-Hop: 1\r\nProxy-Authenticate: x\r\n"
      "X-A: 1\r\nX-A: 2\r\nContent-Length: 6\r\n\r\n<html>");
  EXPECT_EQ(browser->ReadThrough("<html>"),
            "HTTP/1.1 302 Found\r\nDate: then\r\nLocation: /b\r\nX-A: 1\r\nX-A: 2\r\nContent-Length: 6\r\n\r\n<html>");
}

TEST_F(ReverseProxyTest, StreamsBothWays) {
  Browse("POST / HTTP/1.1\r\nHost: front\r\nTransfer-Encoding: chunked\r\n\r\n");
  auto peer = upstream.Accept();
  peer->Send(ChunkedHead);
  browser->ReadThrough(HeadEnd);
  for (const std::string_view chunk : {"3\r\none\r\n", "3\r\ntwo\r\n", "0\r\n\r\n"}) {
    browser->Send(chunk);
    peer->ReadThrough(chunk);
    peer->Send(chunk);
    EXPECT_EQ(browser->Read(chunk.size()), chunk);
  }
}

TEST_F(ReverseProxyTest, PassesTheHeadOnWhileTheBodyIsAwaited) {
  Browse(Get);
  auto peer = upstream.Accept();
  peer->Send("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n");
  browser->ReadThrough(HeadEnd);
  peer->Send("body");
  EXPECT_EQ(browser->Read(4), "body");
}

TEST_F(ReverseProxyTest, FlushesAfterTheIntervalWhileUpstreamIsSilent) {
  proxy.FlushInterval = 200ms;
  Browse(Get);
  auto peer = upstream.Accept();
  peer->Send(ChunkedHead);
  clock.AwaitTimers(1);
  clock.Advance(200ms);
  browser->ReadThrough(HeadEnd);

  peer->Send("3\r\none\r\n");
  clock.AwaitTimers(1);
  clock.Advance(200ms);
  browser->ReadThrough("one\r\n");

  peer->Send("3\r\ntwo\r\n0\r\n\r\n");
  EXPECT_EQ(browser->ReadThrough(HeadEnd), "3\r\ntwo\r\n0\r\n\r\n");
}

TEST_F(ReverseProxyTest, AnswersAnEarlyRefusalWhileTheBrowserStillOwesItsBody) {
  Browse("PUT / HTTP/1.1\r\nHost: front\r\nContent-Length: 9000000\r\n\r\nstart");
  auto peer = upstream.Accept();
  peer->ReadThrough("start");
  peer->Send("HTTP/1.1 413 Too Large\r\nContent-Length: 2\r\n\r\nno");
  EXPECT_THAT(MUST(browser->ReadToEnd()), AllOf(StartsWith("HTTP/1.1 413"), EndsWith("no")));
}

TEST_F(ReverseProxyTest, BreaksOffWhatUpstreamBreaksOff) {
  Browse(Get);
  auto peer = upstream.Accept();
  peer->Send(std::string(ChunkedHead) + "3\r\none\r\n");
  peer->Conn().CloseWrite();
  EXPECT_THAT(MUST(browser->ReadToEnd()), EndsWith("one\r\n"));
  EXPECT_EQ(NextLogLine(), "reverse proxy: read error during body copy: unexpected EOF");
}

TEST_F(ReverseProxyTest, LetsGoOfUpstreamWhenTheBrowserLeaves) {
  Browse(Get);
  auto peer = upstream.Accept();
  peer->ReadThrough(HeadEnd);
  browser.reset();
  EXPECT_EQ(MUST(peer->ReadToEnd()), "");
  EXPECT_EQ(NextLogLine(), "reverse proxy: context canceled");
}

TEST_F(ReverseProxyTest, TunnelsAnUpgrade) {
  Browse("GET / HTTP/1.1\r\nHost: front\r\nConnection: keep-alive, Upgrade\r\nUpgrade: echo\r\n\r\nearly");
  auto peer = upstream.Accept();
  EXPECT_THAT(peer->ReadThrough(HeadEnd), HasSubstr("Connection: Upgrade\r\nUpgrade: echo\r\n"));
  peer->Send("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: Echo\r\nX-Accept: 1\r\n\r\nhello");
  EXPECT_EQ(browser->ReadThrough("hello"),
            "HTTP/1.1 101 Switching Protocols\r\nX-Accept: 1\r\nConnection: Upgrade\r\nUpgrade: Echo\r\n\r\nhello");

  browser->Send(" late");
  browser->Conn().CloseWrite();
  EXPECT_EQ(MUST(peer->ReadToEnd()), "early late");
  peer->Send("bye");
  peer.reset();
  EXPECT_EQ(MUST(browser->ReadToEnd()), "bye");
}

TEST_F(ReverseProxyTest, EndsATunnelThatOnlyASilentUpstreamKeepsOpen) {
  Browse("GET / HTTP/1.1\r\nHost: front\r\nConnection: Upgrade\r\nUpgrade: echo\r\n\r\n");
  auto peer = upstream.Accept();
  peer->ReadThrough(HeadEnd);
  peer->Send("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: echo\r\n\r\n");
  browser->ReadThrough(HeadEnd);
  browser->Conn().CloseWrite();
  clock.AwaitTimers(1);
  clock.Advance(30s);
  EXPECT_EQ(MUST(browser->ReadToEnd()), "");
}

TEST_F(ReverseProxyTest, SpendsNoTimeOnAnEndlessListOfHopByHopFields) {
  std::string names = "X-Early";
  for (int i = 0; i < 1000; ++i) {
    names += ",X-Absent";
  }
  Browse("GET / HTTP/1.1\r\nHost: front\r\nX-Early: 1\r\nX-Late: 1\r\nConnection: " + names + ",X-Late\r\n\r\n");
  EXPECT_THAT(upstream.Accept()->ReadThrough(HeadEnd),
              AllOf(Not(HasSubstr("X-Early")), Not(HasSubstr("Connection")), HasSubstr("X-Late")));
}

TEST_F(ReverseProxyTest, RefusesAnUpgradeThatNobodyAskedFor) {
  Browse(Get);
  auto peer = upstream.Accept();
  peer->Send("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: echo\r\n\r\n");
  EXPECT_THAT(browser->ReadThrough(HeadEnd), AllOf(StartsWith("HTTP/1.1 502"), Not(HasSubstr("echo"))));
}

TEST_F(ReverseProxyTest, Hooks) {
  const auto fake = std::make_shared<testkit::FakeTransport>();
  fake->Header = {{"Content-Length", "8"}};
  fake->Body = "original";
  proxy.Transport = fake;
  const auto serve = [this] {
    return testkit::Record([this](ResponseWriter& writer, Request& request) { proxy.ServeHTTP(writer, request); },
                           testkit::IncomingRequest("GET", "/"));
  };

  proxy.ModifyResponse = [](Response& response) -> Result<> {
    response.StatusCode = StatusBadRequest;
    response.Body = std::make_unique<io::StringReader>("new");
    response.ContentLength = 3;
    return {};
  };
  const testkit::Recorder modified = serve();
  EXPECT_EQ(modified.Status, StatusBadRequest);
  EXPECT_EQ(modified.Sent.Get("Content-Length"), "3");
  EXPECT_EQ(modified.Body, "new");

  proxy.ModifyResponse = [](Response&) { return errors::New("unfit"); };
  proxy.ErrorHandler = [](ResponseWriter& writer, const Request& outgoing, const Error& error) {
    MUST(writer.Write(text::Format("%s: %v", outgoing.Header.Get("X-User"), error)));
  };
  EXPECT_EQ(serve().Body, "me: unfit");

  proxy.Director = [](Request&) { return Direction::Answered; };
  EXPECT_EQ(serve().Status, 0);
  EXPECT_EQ(fake->Requests.size(), 2);
}

}  // namespace
}  // namespace lumeris::http
