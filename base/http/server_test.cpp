/*
 * Tests the server from outside, over real sockets. Curl and nghttp show what ordinary clients
 * make of its answers, and RawClient sends what they would not, such as half a request. The later
 * tests turn on stopping: what Shutdown closes, what it waits for, and that a server can be
 * destroyed while its handlers are still busy.
 */
#include "base/http/server.h"

#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/test_server.h"
#include "base/net/dial.h"
#include "base/os/file.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::http {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testkit::RawClient;
using testkit::TestServer;

const Context Forever;

std::string Get(std::string_view path) {
  return text::Format("GET %s HTTP/1.1\r\nHost: a\r\n\r\n", path);
}

// Answers with the protocol that the server saw, so that the body alone tells a test what was
// negotiated.
void TellProtocol(ResponseWriter& writer, Request& request) {
  MUST(writer.Write(request.Proto));
}

std::string Curl(std::vector<std::string> arguments) {
  lumeris::testkit::Command command;
  // Without "--noproxy" a proxy from the environment could come between. "--show-error" keeps the
  // message of a failure despite "--silent", and a test below looks for it.
  command.Arguments = {"curl", "--silent", "--show-error", "--noproxy", "*"};
  command.Arguments.insert(command.Arguments.end(), arguments.begin(), arguments.end());
  return lumeris::testkit::Run(command).Output;
}

TEST(Server, NegotiatesTheProtocolOverTLS) {
  const auto server = TestServer::WithTLS(TellProtocol);
  const lumeris::testkit::TempFolder folder;
  const std::string root = folder.Write("root.pem", server.Root());
  EXPECT_EQ(Curl({"--cacert", root, server.URL()}), "HTTP/2.0");
  // Two URLs in one run give two bodies back to back, hence the doubled text.
  EXPECT_EQ(Curl({"--cacert", root, "--http1.1", server.URL(), server.URL()}), "HTTP/1.1HTTP/1.1");
  // Without ALPN the client can't ask for HTTP/2, so the server has to fall back.
  EXPECT_EQ(Curl({"--cacert", root, "--no-alpn", "--tls-max", "1.2", server.URL()}), "HTTP/1.1");

  RawClient plain(server.Address());
  plain.Send(Get("/"));
  // A request in the clear to the TLS port may be met with some bytes, but not with an HTTP
  // answer.
  EXPECT_THAT(MUST(plain.ReadToEnd()), testing::Not(HasSubstr("HTTP")));
}

TEST(Server, SpeaksHTTP2InTheClearOnlyWhenToldTo) {
  const TestServer both(TellProtocol, {.PlainHTTP2 = true});
  EXPECT_EQ(Curl({"--http2-prior-knowledge", both.URL()}), "HTTP/2.0");
  // The same port still takes a client that begins with an ordinary HTTP/1.1 request, here a POST.
  EXPECT_EQ(Curl({"--data", "x", both.URL()}), "HTTP/1.1");
  EXPECT_THAT(Curl({"--http2-prior-knowledge", TestServer(TellProtocol).URL()}), testing::StartsWith("curl: "));
}

TEST(Server, SendsTheTrailerAfterBodiesOfAnySize) {
  const TestServer server(
      [](ResponseWriter& writer, Request& request) {
        // The query is the size of the body: "/?5" gives "xxxxx".
        MUST(writer.Write(std::string(std::stoul(request.URL.RawQuery), 'x')));
        TrailerOf(writer).Set("X-Sum", "7");
      },
      {.PlainHTTP2 = true});
  // No body at all, a tiny one, and one too large for a single HTTP/2 frame of the default size.
  for (const size_t size : {0, 5, 300'000}) {
    const std::string url = text::Format("%s/?%d", server.URL(), size);
    const std::string body = "\r\n\r\n" + std::string(size, 'x');
    // Curl prints head, body and trailer in a row, so for size 5 the output has to end in a blank
    // line, "xxxxx" and "X-Sum: 7".
    EXPECT_TRUE(Curl({"--include", url}).ends_with(body + "X-Sum: 7\r\n")) << size;
    const std::string frames = lumeris::testkit::Run({.Arguments = {"nghttp", "-nv", url}}).Output;
    // The frame that carries the trailer must itself end the stream, with no further frame to do
    // so.
    EXPECT_THAT(frames, testing::ContainsRegex("x-sum: 7\n[^\n]*recv HEADERS frame[^\n]*\n *; END_STREAM")) << size;
  }
}

TEST(Server, ServesAUnixSocketAndRemovesItsFile) {
  const lumeris::testkit::TempFolder folder;
  const std::string path = folder / "socket";
  const auto listener = MUST(net::Listen(Forever, net::Network::Unix, path));
  const auto server = MUST(Server::New(TellProtocol));
  // Serve returns only when the server stops, so it needs a task of its own.
  tasks::Group serving;
  serving.Start([&](const Context&) { return server->Serve(*listener); });

  EXPECT_EQ(Curl({"--unix-socket", path, "http://a/"}), "HTTP/1.1");
  EXPECT_OK(server->Shutdown(Forever));
  EXPECT_FAILS(serving.Wait(), ErrServerClosed);
  EXPECT_FAILS(os::Stat(path), os::ErrNotExist);
}

TEST(Server, DoesNotServeAfterAnEarlyStop) {
  const auto server = MUST(Server::New(TellProtocol));
  EXPECT_OK(server->Shutdown(Forever));
  EXPECT_FAILS(server->Serve(*MUST(net::Listen(Forever, net::Network::TCP, "127.0.0.1:0"))), ErrServerClosed);
}

TEST(Server, ShutdownClosesIdleConnectionsAndAwaitsActiveOnes) {
  tasks::Signal begun;
  tasks::Signal released;
  TestServer server([&](ResponseWriter& writer, Request& request) {
    if (request.URL.Path == "/slow") {
      begun.Set();
      MUST(released.Wait(request.Context));
    }
    MUST(writer.Write("done"));
  });
  RawClient idle(server.Address());
  RawClient dawdling(server.Address());
  RawClient active(server.Address());
  idle.Send(Get("/"));
  idle.ReadThrough("done");
  // One whole request and the start of another. A request that has only begun to arrive must not
  // hold up the shutdown.
  dawdling.Send(Get("/") + "GET /");
  dawdling.ReadThrough("done");
  active.Send(Get("/slow"));
  // Makes sure that the handler is running before the stop begins; otherwise "/slow" might be
  // closed as idle.
  ASSERT_OK(begun.Wait(Forever));

  // The active request makes this run out of time, but the stop has begun all the same: the checks
  // below find the other two connections closed and the port shut.
  EXPECT_FAILS(server.Shutdown(Forever.WithTimeout(10ms)), ErrDeadlineExceeded);
  EXPECT_EQ(MUST(idle.ReadToEnd()), "");
  EXPECT_EQ(MUST(dawdling.ReadToEnd()), "");
  EXPECT_FAILS(net::Dial(Forever, net::Network::TCP, server.Address()), HasSubstr("connection refused"));

  released.Set();
  // The answer that was under way is still delivered whole, and tells the client that the
  // connection ends with it.
  EXPECT_THAT(MUST(active.ReadToEnd()), EndsWith("Connection: close\r\n\r\ndone"));
  EXPECT_OK(server.Shutdown(Forever));
}

// There is one loop, so each of these would stop the whole server if it kept it.
TEST(Server, NoHandlerHoldsUpOtherClientsNorItsOwnDestruction) {
  std::vector<RawClient> clients;  // They stay connected while the server is destroyed.
  const TestServer server([](ResponseWriter& writer, Request& request) {
    // Sends the head at once, since most of the handlers below don't return by themselves and the
    // client waits for "200 OK".
    writer.Flush();
    if (request.URL.Path == "/wait") {
      std::ignore = tasks::WaitForEnd(request.Context);
    }
    if (request.URL.Path == "/detached") {
      // Unlike the request's own context, this one is not ended by the request, so the server's
      // destruction has to end it.
      std::ignore = tasks::WaitForEnd(DetachedScope(request.Context));
    }
    while (request.URL.Path == "/compute" && !request.Context.IsDone()) {
    }
    // The client reads no further than the head, so the writes back up until one fails, which ends
    // the loop.
    while (request.URL.Path == "/flood" && writer.Write(std::string(100'000, 'x'))) {
    }
    if (request.URL.Path == "/hijack") {
      RawClient(MUST(writer.Hijack())).ReadToEnd().Ignore();
    }
  });
  // The last path matches no branch above: it shows that a plain request is still answered while
  // the other five hold on.
  for (const std::string_view path : {"/wait", "/detached", "/compute", "/flood", "/hijack", "/"}) {
    RawClient& client = clients.emplace_back(server.Address());
    client.Send(Get(path));
    EXPECT_THAT(client.ReadThrough("\r\n\r\n"), HasSubstr("200 OK"));
  }
}

}  // namespace
}  // namespace lumeris::http
