/*
 * Runs a TLS server and checks its HTTP/2 from the client's side in two ways. The tools curl,
 * nghttp and h2load act as ordinary clients and make the large loads, while FrameClient exchanges
 * single frames to control windows, resets and errors exactly. Its Await throws away the frames it
 * passes over, so a test must await frames in the order in which the server sends them. Signals
 * and queues settle the order between handlers and client where it matters.
 */
#include <atomic>

#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/test_server.h"
#include "base/net/dial.h"
#include "base/net/tls.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

using namespace std::string_literals;
using lumeris::testkit::Outcome;
using testing::HasSubstr;
using testing::Not;
using testkit::TestServer;

const Context Forever;

Outcome RunTool(std::vector<std::string> arguments) {
  lumeris::testkit::Command command;
  command.Arguments = std::move(arguments);
  // Keeps a proxy that is configured on the machine from coming between the tools and the local
  // server.
  command.Environment = {{"no_proxy", "*"}};
  return lumeris::testkit::Run(command);
}

enum class FrameType : char { Data = 0, Headers = 1, Reset = 3, Settings = 4, Ping = 6, GoAway = 7, Window = 8 };

/// Speaks single frames, also such as no ordinary client would send.
class FrameClient {
 public:
  static constexpr char EndStream = 1;
  static constexpr char EndHeaders = 4;

  explicit FrameClient(const TestServer& server) : raw(Connect(server)) {
    // HTTP/2 requires this preface and then a SETTINGS frame, which may be empty, before anything
    // else.
    raw.Send("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n");
    Send(FrameType::Settings, 0, 0, "");
  }

  void Send(FrameType type, char flags, uint32_t stream, const std::string& payload) {
    // The length field has 24 bits, so the first of the four bytes is dropped: a payload of 4
    // bytes gives 0, 0, 4.
    raw.Send(Number(payload.size()).substr(1) + static_cast<char>(type) + flags + Number(stream) + payload);
  }

  /// Asks for "GET https://a/", in the words of the static table.
  void Open(uint32_t stream, char flags = EndStream, const std::string& moreFields = "") {
    // The literal is split because a hex escape takes every hex digit that follows: "\x01a" would
    // be the single byte 0x1a. EndHeaders is always set, as no continuation follows.
    Send(FrameType::Headers, static_cast<char>(flags | EndHeaders), stream,
         "\x82\x87\x84\x01\x01"
         "a" +
             moreFields);
  }

  /// What the server may send on each stream before it must wait.
  void SetWindows(uint32_t size) { Send(FrameType::Settings, 0, 0, "\x00\x04"s + Number(size)); }
  // Adds to a window; stream 0 stands for the whole connection.
  void Allow(uint32_t stream, uint32_t size) { Send(FrameType::Window, 0, stream, Number(size)); }

  void Cancel(uint32_t stream) { Send(FrameType::Reset, 0, stream, Number(8)); }

  /// The payload of the next frame of that type; nothing when the connection ends first.
  std::optional<std::string> Await(FrameType type) {
    for (std::string head = raw.Read(9); head.size() == 9; head = raw.Read(9)) {
      // The top byte of the length is left out. Frames stay at or below 16,384 bytes unless a
      // client allows more, which this one does not.
      std::string payload = raw.Read(static_cast<uint8_t>(head[1]) * 256 + static_cast<uint8_t>(head[2]));
      if (head[3] == static_cast<char>(type)) {
        return payload;
      }
    }
    return std::nullopt;
  }

  static std::string Number(uint32_t value) {
    return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
            static_cast<char>(value)};
  }

 private:
  static std::unique_ptr<net::Conn> Connect(const TestServer& server) {
    const auto tls = MUST(net::TLSContext::ForClient({.InsecureSkipVerify = true, .NextProtos = {"h2"}}));
    return MUST(net::TLSConn::Client(MUST(net::Dial(Forever, net::Network::TCP, server.Address())), tls, ""));
  }

  testkit::RawClient raw;
};

TEST(HTTP2, CarriesRequestsAndAnswers) {
  const auto server = TestServer::WithTLS([](ResponseWriter& writer, Request& request) {
    // HTTP/2 forbids the Connection field, and a line break in a value must not reach the client:
    // each of its two characters becomes a space, hence "a  b". The Cookie fields arrive
    // separately and are joined by "; ".
    writer.Header().Set("Connection", "keep-alive");
    writer.Header().Set("X-Split", "a\r\nb");
    writer.WriteHeader(request.URL.Path == "/empty" ? StatusNoContent : StatusOK);
    MUST(writer.Write(text::Format("%s %s %s %s %v", request.Proto, request.Host, request.RequestURI,
                                   request.Header.Get("Cookie"), request.TLS)));
  });
  const std::string answer =
      RunTool({"curl", "-ski", "-H", "Host: site", "-H", "Cookie: a=1", "-H", "Cookie: b=2", server.URL() + "/p?q"})
          .Output;
  EXPECT_THAT(answer, HasSubstr("x-split: a  b\r\n"));
  EXPECT_THAT(answer, HasSubstr("content-type: text/plain; charset=utf-8\r\ncontent-length: 32\r\n"));
  EXPECT_THAT(answer, testing::EndsWith("\r\n\r\nHTTP/2.0 site /p?q a=1; b=2 true"));

  // Neither answer may have a body, so the head must end the stream itself. ":status: 20" matches
  // both 200 and 204.
  for (const char* method : {":method: HEAD", ":method: GET"}) {
    const std::string path = std::string_view(method).ends_with("GET") ? "/empty" : "/";
    const std::string frames = RunTool({"nghttp", "-v", "-H", method, server.URL() + path}).Output;
    EXPECT_THAT(frames, HasSubstr(":status: 20"));
    EXPECT_THAT(frames, testing::AllOf(Not(HasSubstr("DATA frame")), Not(HasSubstr("RST_STREAM"))));
  }
}

TEST(HTTP2, StreamsBodiesBeyondAllWindowsOnManyStreams) {
  const auto server =
      TestServer::WithTLS([](ResponseWriter& writer, Request& request) { io::Copy(writer, *request.Body).Ignore(); });
  const lumeris::testkit::TempFolder folder;
  // The 5,000,000 bytes exceed the server's windows of 1 MiB for a stream and 4 MiB for the
  // connection, so they pass only if windows are refilled. Eight echoes make 40,000,000.
  const std::string file = folder.Write("body", text::Repeat("0123456789", 500'000));

  const Outcome load = RunTool({"h2load", "-n8", "-m4", "-w14", "-W16", "-d", file, server.URL()});
  EXPECT_THAT(load.Output, testing::AllOf(HasSubstr("8 succeeded"), HasSubstr("(40000000) data")));

  RunTool({"curl", "-sk", "-H", "Expect: 100-continue", "-T", file, "-o", folder / "echo", server.URL()});
  EXPECT_EQ(RunTool({"cmp", file, folder / "echo"}).Status, 0);
}

TEST(HTTP2, UnreadBodiesDoNotUseUpTheConnectionsWindow) {
  const auto server = TestServer::WithTLS([](ResponseWriter& writer, Request& request) {
    // Each handler reads 100,000 of 2,000,000 bytes and leaves. If the rest were not given back to
    // the connection's window of 4 MiB, later requests would get no room for their bodies.
    std::string start(100'000, '\0');
    writer.WriteHeader(io::ReadFull(*request.Body, start) ? StatusOK : StatusBadRequest);
  });
  const lumeris::testkit::TempFolder folder;
  const std::string file = folder.Write("body", std::string(2'000'000, 'x'));
  EXPECT_THAT(RunTool({"h2load", "-n60", "-m3", "-d", file, server.URL()}).Output, HasSubstr("60 2xx"));
}

TEST(HTTP2, AnAbortResetsOnlyItsStream) {
  const auto server = TestServer::WithTLS([](ResponseWriter& writer, Request& request) {
    MUST(writer.Write("part"));
    writer.Flush();
    if (request.Header.Has("X")) {
      Abort();
    }
  });
  FrameClient client(server);
  // The suffix `s` keeps the string whole although it begins with a zero byte. Awaiting the reset
  // passes over stream 1's own "part", so the DATA frame awaited afterwards is stream 3's.
  client.Open(1, FrameClient::EndStream, "\x00\x01x\x01y"s);
  EXPECT_EQ(client.Await(FrameType::Reset), FrameClient::Number(2));
  client.Open(3);
  EXPECT_EQ(client.Await(FrameType::Data), "part");
}

TEST(HTTP2, ResetStreamsEndTheirContextsAndCannotPileUpTasks) {
  tasks::Signal noticed;
  tasks::Signal released;
  std::atomic<int> started = 0;
  {
    const auto server = TestServer::WithTLS([&](ResponseWriter&, Request& request) {
      started++;
      std::ignore = tasks::WaitForEnd(request.Context);
      noticed.Set();
      MUST(released.Wait(Forever));
    });
    FrameClient client(server);
    // Opens and cancels 700 streams, which stays below the library's burst of 1,000 resets. The
    // handlers hold on to their tasks until `released`, so without a limit on tasks all 700 would
    // start.
    for (uint32_t stream = 1; stream < 1400; stream += 2) {
      client.Open(stream);
      client.Cancel(stream);
    }
    // The answer to the ping shows that the server has parsed all frames before it.
    client.Send(FrameType::Ping, 0, 0, "12345678");
    client.Await(FrameType::Ping);
    EXPECT_OK(noticed.Wait(Forever.WithTimeout(1min)));
    released.Set();
  }
  EXPECT_LE(started, 500);
}

TEST(HTTP2, RefusesAHeadThatUnpacksToTooMuch) {
  const auto server = TestServer::WithTLS([](ResponseWriter&, Request&) {}, {.MaxHeaderBytes = 10'000});
  FrameClient client(server);
  // Each of the 200 single bytes repeats the field, so about 300 bytes unpack to 201 fields of 101
  // characters. That is 20,301, twice the limit, even before any overhead is counted.
  const std::string indexedField = "\x40\x01x\x64" + std::string(100, 'y');
  client.Open(1, FrameClient::EndStream, indexedField + std::string(200, '\xbe'));
  EXPECT_THAT(client.Await(FrameType::Data).value(), testing::StartsWith("431 "));
}

TEST(HTTP2, ClosesAfterAProtocolError) {
  const auto server = TestServer::WithTLS([](ResponseWriter&, Request&) {});
  FrameClient client(server);
  // DATA on stream 0 is an error of the whole connection: the GOAWAY must still get out, and then
  // the connection must end.
  client.Send(FrameType::Data, 0, 0, "on no stream");
  EXPECT_TRUE(client.Await(FrameType::GoAway));
  EXPECT_FALSE(client.Await(FrameType::Data));
}

TEST(HTTP2, TimesOutBodiesAndIdleConnections) {
  const auto server = TestServer::WithTLS(
      [](ResponseWriter& writer, Request& request) { MUST(writer.Write(io::ReadAll(*request.Body).Err().Text())); },
      {.ReadTimeout = 1s});
  FrameClient client(server);
  // Without EndStream the server expects a body that never comes. Its read times out and the
  // answer ends the stream; the connection is then idle, and the same timeout closes it.
  client.Open(1, 0);
  EXPECT_EQ(client.Await(FrameType::Data), "i/o timeout");
  EXPECT_FALSE(client.Await(FrameType::Data));
}

TEST(HTTP2, AnAnswerOutlivesItsTaskAndIsAwaitedByAShutdown) {
  tasks::Queue<Context> requests(1);
  auto server = TestServer::WithTLS([&](ResponseWriter& writer, Request& request) {
    MUST(writer.Write("left behind"));
    MUST(requests.Send(Forever, request.Context));
  });
  FrameClient client(server);
  // With no window the head can go out but no data, so the handler's task ends while all 11 bytes
  // stay with the stream.
  client.SetWindows(0);
  client.Open(1);
  // A request's context ends when its task has nothing more to do.
  ASSERT_EQ(tasks::WaitForEnd(MUST(requests.Receive(Forever)).WithTimeout(30s)), Error(ErrCanceled));

  tasks::Group stopping;
  stopping.Start([&](const Context& ctx) { return server.Shutdown(ctx); });
  EXPECT_TRUE(client.Await(FrameType::GoAway));
  // The shutdown has begun, yet the stream still gets its data as the window opens: 4 bytes, then
  // the other 7.
  client.Allow(1, 4);
  EXPECT_EQ(client.Await(FrameType::Data), "left");
  client.Allow(1, 100);
  EXPECT_EQ(client.Await(FrameType::Data), " behind");
  EXPECT_OK(stopping.Wait());
}

TEST(HTTP2, AStreamWithoutAWindowIsResetAndHoldsUpNoShutdown) {
  // The 10 bytes stay with the stream, so the write succeeds although they are never delivered.
  // The million bytes make the handler wait, and the reset, with code 8 for CANCEL, fails its
  // write.
  for (const size_t size : {10, 1'000'000}) {
    tasks::Queue<bool> written(1);
    auto server =
        TestServer::WithTLS([&](ResponseWriter& writer,
                                Request&) { MUST(written.Send(Forever, writer.Write(std::string(size, 'x')).Ok())); },
                            {.StallTimeout = 50ms});
    FrameClient client(server);
    client.SetWindows(0);
    client.Open(1);
    EXPECT_EQ(client.Await(FrameType::Reset), FrameClient::Number(8));
    EXPECT_EQ(MUST(written.Receive(Forever)), size == 10);

    // The connection has survived the reset. This stream gets its head, which needs no window, and
    // then stalls as well, so the shutdown can finish only by resetting it.
    client.Open(3);
    EXPECT_TRUE(client.Await(FrameType::Headers));
    EXPECT_OK(server.Shutdown(Forever.WithTimeout(1min)));
  }
}

TEST(HTTP2, AClientThatOpensItsWindowsAndDoesNotReadIsCutOff) {
  tasks::Signal failed;
  auto server = TestServer::WithTLS(
      [&](ResponseWriter& writer, Request&) {
        while (writer.Write(std::string(100'000, 'x'))) {
        }
        failed.Set();
      },
      {.StallTimeout = 50ms});
  FrameClient client(server);
  // The windows never hold the server up here. As the client stops reading, the connection itself
  // backs up, and the write must fail for that reason.
  client.SetWindows(1 << 30);
  client.Allow(0, 1 << 30);
  client.Open(1);
  EXPECT_OK(failed.Wait(Forever.WithTimeout(1min)));
  EXPECT_OK(server.Shutdown(Forever.WithTimeout(1min)));
}

TEST(HTTP2, ABodyThatStopsComingEndsItsStream) {
  const auto server = TestServer::WithTLS(
      [](ResponseWriter& writer, Request& request) { MUST(writer.Write(io::ReadAll(*request.Body).Err().Text())); },
      {.StallTimeout = 50ms});
  FrameClient client(server);
  client.Open(1, 0);
  client.Send(FrameType::Data, 0, 1, "a start");
  EXPECT_EQ(client.Await(FrameType::Data), "i/o timeout");
  // The answer is complete while the request is not, so the server resets the stream to say that
  // it wants no more of it.
  EXPECT_TRUE(client.Await(FrameType::Reset));
}

TEST(HTTP2, ShutdownLetsRunningStreamsFinish) {
  tasks::Signal released;
  auto server = TestServer::WithTLS([&](ResponseWriter& writer, Request& request) {
    writer.Flush();
    if (released.Wait(request.Context)) {
      MUST(writer.Write("done"));
    }
  });
  FrameClient idle(server);
  FrameClient busy(server);
  busy.Open(1);
  // Awaiting the head makes sure that the handler runs before the shutdown begins.
  busy.Await(FrameType::Headers);
  idle.Await(FrameType::Settings);

  tasks::Group stopping;
  stopping.Start([&](const Context& ctx) { return server.Shutdown(ctx); });
  EXPECT_TRUE(idle.Await(FrameType::GoAway));
  EXPECT_FALSE(idle.Await(FrameType::Data));
  // The payload is the last stream taken up, 1, and the error code, 0 for none.
  EXPECT_EQ(busy.Await(FrameType::GoAway), FrameClient::Number(1) + FrameClient::Number(0));
  released.Set();
  EXPECT_EQ(busy.Await(FrameType::Data), "done");
  EXPECT_OK(stopping.Wait());
}

}  // namespace
}  // namespace lumeris::http
