/*
 * Tests frames, the handshake and blocking connections, each with a different partner. The decoder
 * gets literal frames in portions of different size. Connections talk to a Python program as an
 * independent peer, plain and with TLS, and over a local socket to a raw client that compares
 * single bytes. The handshake of the client's side is checked with a fake transport, which records
 * requests and returns a chosen answer. The peer's script has a relative path, so those tests
 * depend on the working directory.
 */
#include <map>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "base/websocket/dial.h"
#include "base/websocket/testkit/accept.h"

namespace lumeris::websocket {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;

/// "TEXT abc, PING , ..." of what the frames say, or the failure behind it, when `step` bytes arrive at a time.
std::string Decoded(std::string_view frames, Side sender, size_t step) {
  // The cases count on this number: a frame of 0xc9 = 201 bytes is too long, and so are pieces of
  // 126 and 0x4b = 75 bytes together.
  constexpr size_t Limit = 200;
  // Continuations need no name, because a message in pieces comes out under the kind of its first
  // frame.
  const std::map<Opcode, std::string_view> names = {{Opcode::Text, "TEXT"},
                                                    {Opcode::Binary, "BINARY"},
                                                    {Opcode::Close, "CLOSE"},
                                                    {Opcode::Ping, "PING"},
                                                    {Opcode::Pong, "PONG"}};
  Decoder decoder(sender, Limit);
  std::string all;
  for (size_t arrived = 0, begin = 0; arrived < frames.size();) {
    arrived = std::min(arrived + step, frames.size());
    while (true) {
      // Shows the decoder the bytes it hasn't consumed yet together with the new ones. With a step
      // of 1, the frame "\x81\x05Hello" is complete at the seventh byte at the latest.
      Result<Decoder::Step> next = decoder.Decode(frames.substr(begin, arrived - begin));
      if (!next) {
        // What was decoded before the failure stays in the result, so a case can expect "TEXT ,
        // 1002 ...".
        return all + text::Format("%d %s", next.Err().As<ProtocolError>()->Code, next.Err());
      }
      if (next->Consumed == 0) {
        break;
      }
      begin += next->Consumed;
      if (next->Message) {
        all += text::Concat(names.at(next->Message->Opcode), " ", next->Message->Data, ", ");
      }
    }
  }
  return all;
}

TEST(WebSocketFrames, AreReadHoweverTheyArrive) {
  const std::string long126(126, 'x');
  struct Case {
    Side Sender;
    std::string Frames;
    std::string Meaning;
  };
  // Some literals are joined from parts because a hex escape takes in every hex digit that
  // follows: "\x01a" would be a single character. The cases also show that control frames may come
  // between pieces, that each frame has a mask of its own, that a length may take more bytes than
  // it needs, and that a character may be split between pieces. In the last case one byte has
  // arrived and 2^64 - 1 more are announced; a plain 64-bit sum would wrap to 0 and pass the
  // limit.
  const Case cases[] = {
      // The examples of the standard.
      {Side::Server, "\x81\x05Hello", "TEXT Hello, "},
      {Side::Client, "\x81\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58", "TEXT Hello, "},
      {Side::Server, "\x01\x03Hel\x80\x02lo", "TEXT Hello, "},
      {Side::Client, "\x8a\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58", "PONG Hello, "},

      {Side::Server, "\x02\x01"s + "a\x89\x01p\x00\x00\x8a\x00\x80\x01"s + "b\x81\x00"s,
       "PING p, PONG , BINARY ab, TEXT , "},
      {Side::Client, "\x01\x81\x01\x00\x00\x00\x60\x80\x82\x00\x03\x00\x00\x62\x60"s, "TEXT abc, "},
      {Side::Server, "\x82\x7e\x00\x7e"s + long126, "BINARY " + long126 + ", "},
      {Side::Server, "\x82\x7f\x00\x00\x00\x00\x00\x00\x00\x7e"s + long126, "BINARY " + long126 + ", "},
      {Side::Server, "\x01\x01\xc3\x80\x01\xa9", "TEXT \u00e9, "},

      {Side::Server, "\x81\x80\x00\x00\x00\x00"s, "1002 websocket: a server's frame is masked"},
      {Side::Client, "\x81\x00"s, "1002 websocket: a client's frame is not masked"},
      {Side::Server, "\xc1\x00"s, "1002 websocket: a frame uses an extension that was not agreed on"},
      {Side::Server, "\x83\x00"s, "1002 websocket: a frame of an unknown kind"},
      {Side::Server, "\x8b\x00"s, "1002 websocket: a frame of an unknown kind"},
      {Side::Server, "\x80\x00"s, "1002 websocket: a continuation of no message"},
      {Side::Server, "\x81\x00\x80\x00"s, "TEXT , 1002 websocket: a continuation of no message"},
      {Side::Server, "\x01\x00\x81\x00"s, "1002 websocket: a message begins within another"},
      {Side::Server, "\x09\x00"s, "1002 websocket: a control message in pieces or too long"},
      {Side::Server, "\x89\x7e\x00\x7e"s + long126, "1002 websocket: a control message in pieces or too long"},
      {Side::Server, "\x81\x01\xff", "1007 websocket: a text is not UTF-8"},
      {Side::Server, "\x82\x7e\x00\xc9"s, "1009 websocket: a message is too long"},
      {Side::Server, "\x02\x7e\x00\x7e"s + long126 + "\x80\x4b", "1009 websocket: a message is too long"},
      {Side::Server, "\x02\x01x\x80\x7f\xff\xff\xff\xff\xff\xff\xff\xff"s, "1009 websocket: a message is too long"},
  };
  for (const Case& each : cases) {
    // First byte by byte, then all at once; the meaning must not depend on it.
    EXPECT_EQ(Decoded(each.Frames, each.Sender, 1), each.Meaning);
    EXPECT_EQ(Decoded(each.Frames, each.Sender, each.Frames.size()), each.Meaning);
  }
}

TEST(WebSocketFrames, SayWhyAConnectionCloses) {
  EXPECT_EQ(MUST(ParseClose("")).Code, CloseNoStatus);
  EXPECT_EQ(MUST(ParseClose("\x03\xe8")).Code, 1000);
  // The bytes 0x1387 are 4999, the highest code that is taken. The literal is split because the
  // `b` of "bye" is a hex digit.
  EXPECT_EQ(MUST(ParseClose("\x13\x87"
                            "bye"))
                .Text(),
            "websocket: closed by the peer with code 4999 (bye)");
  // Half a code, then 999, 1004, 1005, 1006, 1015, 2999 and 5000, which a goodbye may not carry,
  // and at last 1000 with a reason that is not UTF-8.
  for (const std::string_view payload :
       {"\x03", "\x03\xe7", "\x03\xec", "\x03\xed", "\x03\xee", "\x03\xf7", "\x0b\xb7", "\x13\x88", "\x03\xe8\xff"}) {
    EXPECT_TRUE(ParseClose(payload).Err().As<ProtocolError>()) << payload.size();
  }
}

/// Plain or with TLS, an independent server.
class WebSocketPeer : public testing::TestWithParam<bool> {
 protected:
  WebSocketPeer() {
    std::vector<std::string> arguments = {"/usr/bin/python3", "base/websocket/testdata/peer.py", "serve",
                                          std::to_string(port)};
    http::TransportOptions options;
    if (GetParam()) {
      const net::testkit::Authority authority;
      const net::testkit::Credentials own = authority.Issue();
      arguments.push_back(folder.Write("server.pem", own.Certificate + own.Key));
      // The client has to trust the authority made for this test, or it would refuse the peer's
      // certificate.
      options.TLS.RootCAs.emplace().AppendCertsFromPEM(authority.Root());
    }
    transport = http::NewTransport(std::move(options));
    server.emplace(lumeris::testkit::Command{.Arguments = arguments});
    // Without this wait a test could dial before the peer listens, and be refused.
    server->AwaitOutput("listening");
    url = MUST(url::Parse(text::Format("%s://127.0.0.1:%d/a?b=c", GetParam() ? "wss" : "ws", port)));
  }

  // The limit equals the largest message in `Answers`, so that one shows that a message of exactly
  // this size still passes.
  std::unique_ptr<Connection> Open() { return MUST(Dial(Context().WithTimeout(1min), *transport, url, 3 << 20)); }

  const Context ctx;
  // Declared before `server` and so destroyed after it: the certificate's file outlives the
  // process object.
  const lumeris::testkit::TempFolder folder;
  const int port = lumeris::testkit::FreePort();
  std::optional<lumeris::testkit::Process> server;
  http::Sender transport;
  url::URL url;
};

INSTANTIATE_TEST_SUITE_P(, WebSocketPeer, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithTLS" : "Plain"; });

TEST_P(WebSocketPeer, Answers) {
  const std::unique_ptr<Connection> connection = Open();
  // A length up to 125 fits into the frame's second byte, from 126 to 65,535 it takes two more
  // bytes, and from 65,536 on eight. The sizes lie on both sides of these borders.
  for (const size_t size : {0, 125, 126, 65'535, 65'536, 3 << 20}) {
    const std::string data = crypto::RandomBytes(size);
    ASSERT_OK(connection->Write(ctx, Opcode::Binary, data));
    const Message message = MUST(connection->Read(ctx));
    EXPECT_EQ(message.Opcode, Opcode::Binary);
    EXPECT_TRUE(message.Data == data) << size;
  }
  // The next read must bring a text, so an answer to this ping may not come out of `Read`.
  ASSERT_OK(connection->Write(ctx, Opcode::Ping, "here?"));
  ASSERT_OK(connection->Write(ctx, Opcode::Text, "ping"));
  const Message pieces = MUST(connection->Read(ctx));
  EXPECT_EQ(pieces.Opcode, Opcode::Text);
  EXPECT_EQ(pieces.Data, "in pieces");
  EXPECT_EQ(MUST(connection->Read(ctx)).Data, "answered");
}

TEST_P(WebSocketPeer, ClosesAndIsClosed) {
  std::unique_ptr<Connection> left = Open();
  ASSERT_OK(left->Write(ctx, Opcode::Text, "close"));
  EXPECT_FAILS(left->Read(ctx), "websocket: closed by the peer with code 4001 (as you wish)"s);
  left.reset();
  server->AwaitOutput("heard 4001");  // Our answer has come.

  std::unique_ptr<Connection> leaving = Open();
  ASSERT_OK(leaving->SendClose(ctx, 4002, "enough"));
  // The peer confirms with the same code, and the confirmation too arrives as a `CloseError`.
  const Result<Message> answer = leaving->Read(ctx);
  ASSERT_FALSE(answer.Ok());
  EXPECT_EQ(answer.Err().As<CloseError>()->Code, 4002);
  leaving.reset();
  server->AwaitOutput("heard 4002 (private use) enough");
}

TEST(WebSocketServer, EchoesAnIndependentClient) {
  // The handler keeps the connection on its own stack and returns when reading fails, which here
  // has to be the client's goodbye.
  const http::testkit::TestServer server([](http::ResponseWriter& writer, http::Request& request) {
    const std::unique_ptr<Connection> connection = testkit::Accept(writer, request);
    while (true) {
      const Result<Message> message = connection->Read(request.Context);
      if (!message) {
        EXPECT_FAILS(message, "websocket: closed by the peer with code 4002 (enough)"s);
        return;
      }
      EXPECT_OK(connection->Write(request.Context, message->Opcode, message->Data));
    }
  });
  const lumeris::testkit::Outcome outcome = lumeris::testkit::Run(
      {.Arguments = {"/usr/bin/python3", "base/websocket/testdata/peer.py", "call", "ws://" + server.Address()}});
  EXPECT_EQ(outcome.Output, "closed 4002\n");
}

/// A server's side, to which the test speaks byte for byte.
class WebSocketBytes : public testing::Test {
 protected:
  const Context ctx;
  http::testkit::RawServer listener;
  // The roles are crossed: the connection under test dials, yet plays the server, and the accepted
  // end plays the client. The order of the members matters, as dialing needs the listener, and
  // accepting needs somebody who has dialed.
  Connection connection{MUST(net::Dial({}, net::Network::TCP, listener.Address())), Side::Server, 200};
  const std::unique_ptr<http::testkit::RawClient> peer = listener.Accept();
};

TEST_F(WebSocketBytes, TellsThePeerWhyItCloses) {
  // The codes in the answers are 0x03ea = 1002 for a broken rule and 0x03f1 = 1009 for 201 bytes
  // where 200 are allowed. A proper goodbye gets its own code back, here 0x0fa0 = 4000, and one
  // without a code gets an empty answer.
  const std::pair<std::string, std::string> cases[] = {
      {"\x81\x01", "\x88\x02\x03\xea"},                           // Not masked.
      {"\x82\xfe\x00\xc9\x00\x00\x00\x00"s, "\x88\x02\x03\xf1"},  // Too long.
      {"\x88\x81\x00\x00\x00\x00\x03"s, "\x88\x02\x03\xea"},      // Half a code.
      {"\x88\x80\x00\x00\x00\x00"s, "\x88\x00"s},
      {"\x88\x82\x00\x00\x00\x00\x0f\xa0"s, "\x88\x02\x0f\xa0"},
  };
  for (const auto& [sent, answer] : cases) {
    // A new connection for each case, since none can be used after its goodbye.
    Connection faced(MUST(net::Dial(ctx, net::Network::TCP, listener.Address())), Side::Server, 200);
    const auto client = listener.Accept();
    // The ping in front shows that `Read` answers it on the way, even though the call itself fails
    // in the end.
    client->Send("\x89\x81\x00\x00\x00\x00!"s + sent);
    EXPECT_FALSE(faced.Read(ctx).Ok());
    EXPECT_EQ(client->Read(3 + answer.size()), "\x8a\x01!" + answer);
    EXPECT_FAILS(faced.Write(ctx, Opcode::Text, "more"), ErrClosing);
  }
}

TEST_F(WebSocketBytes, ReadsOnAfterTheEndOfAContext) {
  // Announces two bytes and sends one. The read that times out must keep this "h", so that the "i"
  // completes the message.
  peer->Send("\x81\x82\x00\x00\x00\x00h"s);
  EXPECT_FAILS(connection.Read(ctx.WithTimeout(1ms)), ErrDeadlineExceeded);
  peer->Send("i");
  EXPECT_EQ(MUST(connection.Read(ctx)).Data, "hi");
  // The end of the stream without a goodbye is an error, not a proper closing.
  peer->Conn().CloseWrite();
  EXPECT_FAILS(connection.Read(ctx), io::ErrUnexpectedEOF);
}

TEST_F(WebSocketBytes, AMessageSentInPartIsTheLast) {
  // The peer reads nothing, so 16 MiB can't leave in time. After half a frame the peer would take
  // whatever follows for the rest of it, and so the connection is of no more use.
  EXPECT_FAILS(connection.Write(ctx.WithTimeout(1ms), Opcode::Binary, std::string(16 << 20, 'x')), ErrDeadlineExceeded);
  EXPECT_FAILS(connection.Write(ctx, Opcode::Text, "more"), net::ErrClosed);
  EXPECT_FAILS(connection.Read(ctx), net::ErrClosed);
}

TEST(WebSocketHandshake, IsChecked) {
  http::testkit::FakeTransport server;
  const auto dial = [&](std::string_view url) { return Dial({}, server, MUST(url::Parse(url)), 1); };
  EXPECT_FAILS(dial("http://a/"), R"(websocket: unsupported protocol scheme "http")"s);

  server.Status = 401;
  EXPECT_FAILS(dial("wss://u:p@a/b?c=d"), HasSubstr("the server answered"));
  // The first request on record belongs to the second dial: the wrong scheme was refused before
  // anything was sent.
  const http::Request& request = server.Requests.at(0);
  EXPECT_EQ(request.URL.Scheme, "https");
  EXPECT_EQ(request.URL.RequestURI(), "/b?c=d");
  // The name and password in the URL must not turn into a header.
  EXPECT_FALSE(request.Header.Has("Authorization"));
  EXPECT_EQ(request.Header.Get("Sec-WebSocket-Version"), "13");
  EXPECT_EQ(MUST(crypto::Base64Decode(request.Header.Get("Sec-WebSocket-Key"))).size(), 16);

  server.Status = 101;
  // All is in order except the key, which answers a different request. A server that doesn't
  // derive it from the key it was sent must be refused.
  server.Header = {{"Connection", "Upgrade"}, {"Upgrade", "websocket"}, {"Sec-WebSocket-Accept", AcceptKey("other")}};
  EXPECT_FAILS(dial("ws://a/"), HasSubstr("another protocol"));

  EXPECT_EQ(AcceptKey("dGhlIHNhbXBsZSBub25jZQ=="), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
}

}  // namespace
}  // namespace lumeris::websocket
