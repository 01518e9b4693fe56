/*
 * Tests resting connections against a running HTTP server, on a clock that the tests move by hand.
 * The handler starts an `Echo` on the event loops and puts it into `accepted`, so that a test can
 * act on the server's side, while `ends` collects the reasons given to `OnEnd`. Some clients are
 * ordinary connections; others are raw, with their bytes written out, which makes silence and
 * broken rules possible. Because several threads take part, the tests often wait for a timer or an
 * echo before the next step.
 */
#include "base/websocket/resting_connection.h"

#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/io/io.h"
#include "base/net/errors.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "base/websocket/accept.h"
#include "base/websocket/dial.h"

namespace lumeris::websocket {
namespace {

using namespace std::string_literals;

const Context ctx;

struct End {
  Error Reason;
};

/// Sends back what it hears. After "hold" it is busy until released.
class Echo final : public RestingConnection {
 public:
  Echo(http::Surrendered taken, const Limits& limits, tasks::Clock& clock, tasks::Queue<End>& ends)
      : RestingConnection(std::move(taken), limits, clock), ends(ends) {}

  void Say(std::string_view text) {
    std::string frame;
    AppendFrame(frame, Side::Server, Opcode::Text, text);
    Post(frame);
  }

  void Release() {
    // In this order, since the pass that follows `Wake` has to find the connection free.
    busy = false;
    Wake();
  }

 private:
  void OnMessage(Message message) override {
    // Set before the echo is posted: a test that has read the echo of "hold" can rely on the
    // connection being busy.
    busy = message.Data == "hold";
    std::string frame;
    AppendFrame(frame, Side::Server, message.Opcode, message.Data);
    Post(frame);
  }
  bool IsBusy() const override { return busy; }
  void OnEnd(const Error& reason) override { EXPECT_TRUE(ends.Offer({reason})); }

  tasks::Queue<End>& ends;
  std::atomic<bool> busy = false;
};

class RestingConnections : public testing::Test {
 protected:
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    if (!Accept(writer, request)) {
      return;
    }
    http::Surrendered taken = MUST(http::TakeOver(writer));
    // Fetched first, because `taken` is moved from in the next line.
    net::EventLoops& loops = taken.Loops;
    const auto echo = std::make_shared<Echo>(std::move(taken), limits, clock, ends);
    MUST(echo->Start(loops));
    EXPECT_TRUE(accepted.Offer(echo));
  }

  std::unique_ptr<Connection> Dial() {
    return MUST(websocket::Dial(ctx, *transport, MUST(url::Parse("ws://" + server->Address())), 64 << 20));
  }

  /// A client who does nothing by himself.
  std::unique_ptr<http::testkit::RawClient> DialRaw(std::string_view sentAtOnce = {}) {
    auto client = std::make_unique<http::testkit::RawClient>(server->Address());
    // What is sent at once leaves together with the request, before the handshake is answered. The
    // key is the standard's example, so the answer is known. The list in `Connection` and the
    // capitals in `WebSocket` must not bother the server.
    client->Send(
        text::Concat("GET / HTTP/1.1\r\nHost: a\r\nConnection: keep-alive, Upgrade\r\nUpgrade: WebSocket\r\n"
                     "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n",
                     sentAtOnce));
    EXPECT_THAT(client->ReadThrough("\r\n\r\n"), testing::HasSubstr("Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    return client;
  }

  RestingConnection::Limits limits{.MessageSize = 1'000'000};
  lumeris::testkit::ManualClock clock;
  tasks::Queue<End> ends{10};
  tasks::Queue<std::shared_ptr<Echo>> accepted{10};
  http::Sender transport = http::NewTransport({});
  // Declared last and so destroyed first, while the clock and the queues that its connections use
  // still exist.
  std::optional<http::testkit::TestServer> server{
      [this](http::ResponseWriter& writer, http::Request& request) { Serve(writer, request); }};
};

TEST_F(RestingConnections, SpeakWithAnIndependentClient) {
  const lumeris::testkit::Outcome outcome = lumeris::testkit::Run(
      {.Arguments = {"/usr/bin/python3", "base/websocket/testdata/peer.py", "call", "ws://" + server->Address()}});
  EXPECT_EQ(outcome.Output, "closed 4002\n");
  EXPECT_EQ(MUST(ends.Receive(ctx)).Reason.As<CloseError>()->Reason, "enough");
}

TEST_F(RestingConnections, TakeOnlyGoodHandshakes) {
  const std::string good =
      "GET / HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
      "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";
  // Each case spoils one part of the good request. The shorter key stands for 10 bytes instead of
  // 16, and a wrong version has a status of its own.
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"GET", "POST", "400"},
      {"Connection: Upgrade", "Connection: close", "400"},
      {"Upgrade: websocket", "Upgrade: h2c", "400"},
      {"dGhlIHNhbXBsZSBub25jZQ==", "dGhlIHNhbXBsZQ==", "400"},
      {"Version: 13", "Version: 8", "426"},
  };
  for (const auto& [part, wrong, status] : cases) {
    http::testkit::RawClient client(server->Address());
    client.Send(text::ReplaceAll(good, part, wrong));
    EXPECT_THAT(client.ReadThrough("\r\n\r\n"), testing::StartsWith(text::Concat("HTTP/1.1 ", status))) << wrong;
  }
}

// The answer to the ping comes when the message has been dealt with.
const std::string MessageAndPing = "\x81\x81\x00\x00\x00\x00?\x89\x80\x00\x00\x00\x00"s;
// Three bytes of echo and two of an empty pong, unmasked because a server sends them. That is why
// the tests read 5 bytes.
const std::string EchoAndPong = "\x81\x01?\x8a\x00"s;
// Without the suffix `s` such a literal would end at its first zero byte.
const std::string Pong = "\x8a\x80\x00\x00\x00\x00"s;

TEST_F(RestingConnections, PingTheSilentAndDropWhoDoesNotAnswer) {
  const auto client = DialRaw(MessageAndPing);  // Read ahead with the handshake.
  EXPECT_EQ(client->Read(5), EchoAndPong);
  // The client sends something for the last time after 100 seconds.
  for (const std::string& sent : {Pong + MessageAndPing, MessageAndPing, Pong, Pong + MessageAndPing, ""s, ""s}) {
    clock.AwaitTimers(1);
    clock.Advance(25s);
    EXPECT_EQ(client->Read(2), "\x89\x00"s);
    client->Send(sent);
    if (sent.ends_with(MessageAndPing)) {
      // The echo shows that the input was counted before the clock moves again.
      EXPECT_EQ(client->Read(5), EchoAndPong);
    }
  }
  // Last heard at second 100, pinged in vain at 125 and 150, and now it becomes 160: exactly the
  // 60 seconds of the default limit.
  clock.AwaitTimers(1);
  clock.Advance(10s);
  // Asks for 10 bytes but expects 4, as nothing may follow the goodbye. Its code 0x03e9 is 1001.
  EXPECT_EQ(client->Read(10), "\x88\x02\x03\xe9");
  EXPECT_TRUE(MUST(ends.Receive(ctx)).Reason.Is(net::ErrTimeout));
}

TEST_F(RestingConnections, MayDropWhoOnlyDoesNotAnswerPings) {
  limits.Silence = 55s;
  limits.OnlyPongsCount = true;
  const auto client = DialRaw();
  // The only pong comes at second 25. The messages at 50 and 75 don't help, so the silence reaches
  // 55 seconds at second 80.
  for (const std::string& answer : {Pong, ""s, ""s}) {
    clock.AwaitTimers(1);
    clock.Advance(25s);
    EXPECT_EQ(client->Read(2), "\x89\x00"s);
    clock.AwaitTimers(1);
    client->Send(answer + MessageAndPing);
    EXPECT_EQ(client->Read(5), EchoAndPong);
  }
  clock.Advance(5s);
  EXPECT_EQ(client->Read(10), "\x88\x02\x03\xe9");
}

TEST_F(RestingConnections, DoNotCountTheTimeInWhichTheyReadNothing) {
  const auto client = DialRaw();
  const std::shared_ptr<Echo> own = MUST(accepted.Receive(ctx));
  client->Send("\x81\x84\x00\x00\x00\x00hold"s);
  EXPECT_EQ(client->Read(6), "\x81\x04hold");
  // Four rounds make 100 seconds, more than the 60 after which a client that is listened to would
  // be cut off.
  for (int round = 0; round < 4; ++round) {
    clock.AwaitTimers(1);
    clock.Advance(25s);
    EXPECT_EQ(client->Read(2), "\x89\x00"s);
  }
  own->Release();
  client->Send("\x81\x81\x00\x00\x00\x00?"s);
  EXPECT_EQ(client->Read(3), "\x81\x01?");
}

TEST_F(RestingConnections, TellTheClientWhyTheyEnd) {
  // The length 0x100000 of the second case is 1,048,576, just above the limit of 1,000,000.
  const std::tuple<std::string, std::string, Error> cases[] = {
      {"\x81\x01", "\x88\x02\x03\xea", errors::Of(ProtocolError{})},                                   // Not masked.
      {"\x82\xff\x00\x00\x00\x00\x00\x10\x00\x00"s, "\x88\x02\x03\xf1", errors::Of(ProtocolError{})},  // Too long.
      {"\x88\x82\x00\x00\x00\x00\x0f\xa0"s, "\x88\x02\x0f\xa0", errors::Of(CloseError{})},
  };
  for (const auto& [sent, answer, reason] : cases) {
    const auto client = DialRaw();
    // The surplus stays unread when the goodbye is sent. If the socket were closed at once, a
    // reset could destroy the answer that the next line expects.
    client->Send(sent + std::string(100'000, 'x'));
    EXPECT_EQ(client->Read(10), answer);
    const Error ended = MUST(ends.Receive(ctx)).Reason;
    EXPECT_EQ(ended.As<CloseError>() != nullptr, reason.As<CloseError>() != nullptr) << ended.Text();
  }
  // The client is destroyed at the end of this statement, so it leaves without a goodbye.
  DialRaw();
  EXPECT_TRUE(MUST(ends.Receive(ctx)).Reason.Is(io::ErrUnexpectedEOF));
}

TEST_F(RestingConnections, KeepWhatASlowClientHasNoRoomForAndCloseAfterIt) {
  const std::unique_ptr<Connection> client = Dial();
  const std::shared_ptr<Echo> own = MUST(accepted.Receive(ctx));
  const std::string large(16 << 20, 'x');
  own->Say(large);
  EXPECT_GT(own->BacklogSize(), 0);
  own->Close(4001, "done");
  own->Close(4002, "too late");
  // Neither this nor the second `Close` may leave a trace: the client reads the large message and
  // then code 4001.
  own->Say("too late");
  EXPECT_TRUE(MUST(client->Read(ctx)).Data == large);
  EXPECT_FAILS(client->Read(ctx), "websocket: closed by the peer with code 4001 (done)"s);
  // This end came from `Close` on the server's side, so `OnEnd` has nothing to report.
  EXPECT_FALSE(ends.Poll());
}

TEST_F(RestingConnections, KeepTheCompanionOfAFrameUntilTheClientHasItOrHasLeft) {
  std::string frame;
  AppendFrame(frame, Side::Server, Opcode::Text, std::string(16 << 20, 'x'));
  for (const bool reads : {true, false}) {
    std::unique_ptr<Connection> client = Dial();
    std::shared_ptr<Echo> own = MUST(accepted.Receive(ctx));
    tasks::Signal released;
    // The deleter sets the signal instead of deleting, which makes the release of the last share
    // visible.
    own->Post(frame, std::shared_ptr<tasks::Signal>(&released, std::mem_fn(&tasks::Signal::Set)));
    // The loops still own the connection, so giving up this share must not end it.
    own.reset();
    EXPECT_FALSE(released.IsSet());
    if (reads) {
      MUST(client->Read(ctx));
    } else {
      client.reset();
    }
    EXPECT_OK(released.Wait(ctx));
  }
}

TEST_F(RestingConnections, ReadNothingWhileTheyAreBusy) {
  const std::unique_ptr<Connection> client = Dial();
  const std::shared_ptr<Echo> own = MUST(accepted.Receive(ctx));
  ASSERT_OK(client->Write(ctx, Opcode::Text, "hold"));
  ASSERT_OK(client->Write(ctx, Opcode::Text, "later"));
  EXPECT_EQ(MUST(client->Read(ctx)).Data, "hold");
  // Even a pass in between must not read "later", while posting goes on working. So "first" has to
  // arrive before it.
  own->Wake();
  own->Say("first");
  own->Release();
  EXPECT_EQ(MUST(client->Read(ctx)).Data, "first");
  EXPECT_EQ(MUST(client->Read(ctx)).Data, "later");
}

TEST_F(RestingConnections, OutliveTheirServer) {
  const std::unique_ptr<Connection> client = Dial();
  const std::shared_ptr<Echo> own = MUST(accepted.Receive(ctx));
  server.reset();
  own->Wake();
  own->Say("farewell");
  own->Close(4001, "gone");
  // Whether the farewell still arrives is left open; the reading just has to end.
  while (client->Read(ctx)) {
  }
}

}  // namespace
}  // namespace lumeris::websocket
