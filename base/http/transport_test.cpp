#include "base/http/transport.h"

#include "base/gzip/gzip.h"
#include "base/http/testkit/calls.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/net/errors.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

using testing::HasSubstr;
using testing::Not;
using testkit::BodyOf;
using testkit::Call;
using testkit::OutgoingRequest;

constexpr std::string_view HeadEnd = "\r\n\r\n";
constexpr std::string_view Okay = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

/// The test plays the server.
class TransportTest : public testing::Test {
 protected:
  Request To(std::string_view method, std::string_view path = "/", Header header = {}, std::string body = {}) {
    return OutgoingRequest(method, server.URL() + std::string(path), std::move(header), std::move(body));
  }

  /// Completes an exchange on a new connection, and returns the server's end of it.
  std::unique_ptr<testkit::RawClient> Warm(const Sender& sender) {
    Call call(sender, To("GET"));
    auto peer = server.Accept();
    Answer(*peer, call);
    return peer;
  }

  static void Answer(testkit::RawClient& peer, Call& call) {
    peer.ReadThrough(HeadEnd);
    peer.Send(Okay);
    EXPECT_EQ(MUST(BodyOf(call.Wait())), "ok");
  }

  Sender TransportWith(TransportOptions options) {
    options.Clock = &clock;
    return NewTransport(std::move(options));
  }

  lumeris::testkit::ManualClock clock;
  testkit::RawServer server;
  Sender transport = NewTransport();
};

TEST_F(TransportTest, WritesRequests) {
  const std::string host = "Host: " + server.Address() + "\r\n";
  const std::string own = "User-Agent: http-client/1.1\r\nAccept-Encoding: gzip\r\n\r\n";
  Request renamed =
      To("GET", "/",
         {{"User-Agent", ""}, {"Idempotency-Key", ""}, {"Range", "bytes=1-"}, {"Host", "x"}, {"Content-Length", "9"}});
  renamed.Host = "[fe80::1%eth0]:80";
  Request unknownLength = To("PUT");
  unknownLength.Body = std::make_shared<io::StringReader>("abc");

  const std::pair<Request, std::string> cases[] = {
      {To("GET", "/a%2Fb?q=1#part", {{"x-a", "1"}, {"X-A", "2"}}),
       "GET /a%2Fb?q=1 HTTP/1.1\r\n" + host + "X-A: 1\r\nX-A: 2\r\n" + own},
      {To("POST", ""), "POST / HTTP/1.1\r\n" + host + "Content-Length: 0\r\n" + own},
      {To("POST", "/", {}, "abc"), "POST / HTTP/1.1\r\n" + host + "Content-Length: 3\r\n" + own + "abc"},
      {unknownLength, "PUT / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked\r\n" + own + "3\r\nabc\r\n0\r\n\r\n"},
      {renamed, "GET / HTTP/1.1\r\nHost: [fe80::1]:80\r\nRange: bytes=1-\r\n\r\n"},
  };
  for (const auto& [request, expected] : cases) {
    const Call call(NewTransport(), request);
    EXPECT_EQ(server.Accept()->Read(expected.size()), expected);
  }
}

TEST_F(TransportTest, RefusesWhatCannotTravelBeforeConnecting) {
  transport = NewTransport({.Dial = [](const Context&, std::string_view) { return errors::New("dialled"); }});
  Request badHost = To("GET");
  badHost.Host = "a\r\nb";
  Request badQuery = To("GET");
  badQuery.URL.RawQuery = "a HTTP/1.1\r\n";
  Request badMethod = To("GET");
  badMethod.Method = "GET /";
  Request missingBody = To("POST");
  missingBody.ContentLength = 5;

  const std::pair<Request, std::string> cases[] = {
      {To("GET", "/", {{"X-Key", "secret\r\nX-Evil: 1"}}), R"(http: invalid header field value for "X-Key")"},
      {To("GET", "/", {{"X-Key", "secret\n"}}), R"(http: invalid header field value for "X-Key")"},
      {To("GET", "/", {{"X-Key", {"a\0b", 3}}}), R"(http: invalid header field value for "X-Key")"},
      {To("GET", "/", {{"a\nb", "1"}}), R"(http: invalid header field name "a\nb")"},
      {badHost, R"(http: invalid host "a\r\nb")"},
      {badQuery, "invalid character in the request's target"},
      {badMethod, R"(invalid method "GET /")"},
      {missingBody, "http: request has a ContentLength of 5 but no body"},
      {OutgoingRequest("GET", "ftp://a/"), R"(unsupported protocol scheme "ftp")"},
      {OutgoingRequest("GET", "http:///a"), "http: no host in the URL"},
  };
  for (const auto& [request, expected] : cases) {
    EXPECT_FAILS(transport->RoundTrip(request), expected);
  }
}

TEST_F(TransportTest, ReadsResponses) {
  const struct {
    std::string_view method, bytes, status, body;
    int64_t length;
  } cases[] = {
      {"GET", "HTTP/1.1 409\r\nContent-Length: 1\r\n\r\nxy", "409", "x", 1},
      {"GET", "HTTP/1.0 200 Fine\r\n\r\nto the end", "200 Fine", "to the end", UnknownLength},
      {"GET", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\nT: 1\r\n\r\n",
       "200 OK", "a", UnknownLength},
      {"GET", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Hints\r\n\r\nHTTP/1.1 204 None\r\n\r\n", "204 None", "", 0},
      {"HEAD", "HTTP/1.1 200 OK\r\nContent-Length: 7\r\n\r\n", "200 OK", "", 7},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.bytes);
    Call call(NewTransport(), To(example.method));
    auto peer = server.Accept();
    peer->Send(example.bytes);
    peer->Conn().CloseWrite();
    const Result<Response> response = call.Wait();
    EXPECT_EQ(response->Status, example.status);
    EXPECT_EQ(response->ContentLength, example.length);
    EXPECT_EQ(response->Header.Has("Content-Length"), example.length > 0);
    EXPECT_EQ(MUST(BodyOf(response)), example.body);
  }
}

TEST_F(TransportTest, FailsOnBrokenResponses) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "http: connection ended without a response: EOF"},
      {"HTTP/1.1 200 OK\r\n", "unexpected EOF"},
      {"SSH-2.0\r\n\r\n", "http: invalid response: malformed HTTP version"},
      {"HTTP/1.1 200 OK\r\nX: " + std::string(200, 'x'), "message head is too large"},
      {"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n", "http: invalid response: bad Content-Length"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nab", "unexpected EOF"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n", "unexpected EOF"},
      {text::Repeat("HTTP/1.1 102 Busy\r\n\r\n", 40), "http: too many interim responses"},
  };
  for (const auto& [bytes, expected] : cases) {
    Call call(NewTransport({.MaxResponseHeaderBytes = 100}), To("GET"));
    auto peer = server.Accept();
    peer->Send(bytes);
    peer->Conn().CloseWrite();
    EXPECT_FAILS(BodyOf(call.Wait()), expected);
  }
}

TEST_F(TransportTest, UnpacksOnlyTheGzipThatItAskedFor) {
  const std::string packed = gzip::Compress("plain");
  const struct {
    Header header;
    bool disabled;
    bool unpacks;
  } cases[] = {{{}, false, true}, {{{"Accept-Encoding", "gzip"}}, false, false}, {{}, true, false}};
  for (const auto& example : cases) {
    Call call(NewTransport({.DisableCompression = example.disabled}), To("GET", "/", example.header));
    auto peer = server.Accept();
    EXPECT_EQ(peer->ReadThrough(HeadEnd).contains("gzip"), !example.disabled);
    peer->Send(text::Format("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: %d\r\n\r\n", packed.size()));
    peer->Send(packed);
    const Result<Response> response = call.Wait();
    EXPECT_EQ(response->Header.size(), example.unpacks ? 0 : 2);
    EXPECT_EQ(response->ContentLength, example.unpacks ? UnknownLength : std::ssize(packed));
    EXPECT_EQ(MUST(BodyOf(response)), example.unpacks ? "plain" : packed);
  }
}

TEST_F(TransportTest, TellsAnEmptyGzipBodyFromOneThatIsCutShort) {
  const struct {
    std::string_view chunks;
    bool isWhole;
  } cases[] = {{"0\r\n\r\n", true}, {"", false}, {"1\r\n\x1f\r\n0\r\n\r\n", false}};
  for (const auto& example : cases) {
    Call call(NewTransport(), To("GET", "/"));
    auto peer = server.Accept();
    peer->ReadThrough(HeadEnd);
    peer->Send("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n\r\n");
    peer->Send(example.chunks);
    peer->Conn().CloseWrite();
    EXPECT_EQ(BodyOf(call.Wait()).Or("failed"), example.isWhole ? "" : "failed") << example.chunks;
  }
}

TEST_F(TransportTest, KeepsAConnectionOnlyWhenItIsClean) {
  const struct {
    std::string_view bytes;
    bool kept;
  } cases[] = {
      {Okay, true},  // Nobody reads the body, but it has arrived.
      {"HTTP/1.0 200 OK\r\nConnection: keep-alive\r\nContent-Length: 0\r\n\r\n", true},
      {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", false},
      {"HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 0\r\n\r\n", false},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\npart", false},
      {"HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\nHTTP/1.1 200 Smuggled\r\n\r\n", false},
      {"HTTP/1.1 200 OK\r\nContent-Length: 0\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", false},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.bytes);
    transport = NewTransport();
    Call first(transport, To("GET"));
    auto peer = server.Accept();
    peer->ReadThrough(HeadEnd);
    peer->Send(example.bytes);
    ASSERT_OK(first.Wait());
    if (example.kept) {
      Call second(transport, To("GET"));
      Answer(*peer, second);
    } else {
      EXPECT_EQ(MUST(peer->ReadToEnd()), "");
    }
  }
}

TEST_F(TransportTest, CanDoWithoutKeepAlives) {
  transport = NewTransport({.DisableKeepAlives = true});
  Call call(transport, To("GET"));
  auto peer = server.Accept();
  EXPECT_THAT(peer->ReadThrough(HeadEnd), HasSubstr("Connection: close\r\n"));
  peer->Send(Okay);
  ASSERT_OK(BodyOf(call.Wait()));
  EXPECT_EQ(MUST(peer->ReadToEnd()), "");
}

TEST_F(TransportTest, SkipsAnIdleConnectionThatTheServerHasGivenUp) {
  for (const std::string_view lastWords : {"", "HTTP/1.1 408 Request Timeout\r\n\r\n"}) {
    transport = NewTransport();
    auto old = Warm(transport);
    old->Send(lastWords);
    old->Conn().CloseWrite();
    Call call(transport, To("POST"));
    Answer(*server.Accept(), call);
  }
}

TEST_F(TransportTest, RepeatsOnlyWhatIsSafeWhenAReusedConnectionDies) {
  Request spent = To("GET");
  spent.Body = std::make_shared<io::StringReader>("body");
  const std::pair<Request, bool> cases[] = {
      {To("GET", "/", {}, "body"), true},
      {To("POST", "/", {{"Idempotency-Key", "1"}}, "body"), true},
      {To("POST", "/", {{"Idempotency-Key", ""}}, "body"), true},
      {To("POST", "/", {}, "body"), false},
      {spent, false},
  };
  for (const auto& [request, repeated] : cases) {
    transport = NewTransport();
    auto peer = Warm(transport);
    Call call(transport, request);
    const std::string sent = peer->ReadThrough("body");
    peer.reset();
    if (repeated) {
      // Once: a new connection that dies is the server's answer.
      EXPECT_EQ(server.Accept()->ReadThrough("body"), sent);
    }
    EXPECT_FAILS(call.Wait(), HasSubstr("connection ended without a response"));
  }
}

TEST_F(TransportTest, ClosesIdleConnectionsWhenTheirTimeIsUp) {
  transport = TransportWith({.IdleConnTimeout = 90s});
  auto peer = Warm(transport);
  clock.Advance(89s);
  Call call(transport, To("GET"));
  Answer(*peer, call);
  clock.Advance(89s);
  std::array<char, 1> byte;
  EXPECT_FAILS(peer->Conn().ReadNow(byte), net::ErrWouldBlock);
  clock.Advance(1s);
  EXPECT_EQ(MUST(peer->ReadToEnd()), "");
}

TEST_F(TransportTest, KeepsOnlySoManyIdleConnections) {
  for (const bool perHost : {true, false}) {
    transport = NewTransport({.MaxIdleConns = perHost ? 0 : 1, .MaxIdleConnsPerHost = perHost ? 1 : 5});
    Call first(transport, To("GET"));
    auto older = server.Accept();
    Call second(transport, To("GET"));
    auto newer = server.Accept();
    Answer(*older, first);
    Answer(*newer, second);

    EXPECT_EQ(MUST((perHost ? newer : older)->ReadToEnd()), "");
    Call third(transport, To("GET"));
    Answer(perHost ? *older : *newer, third);
  }
}

TEST_F(TransportTest, RequestsBeyondTheHostsLimitWaitTheirTurn) {
  transport = NewTransport({.MaxConnsPerHost = 1});
  Call first(transport, To("GET"));
  auto peer = server.Accept();

  Call impatient(transport, To("GET"));
  Call second(transport, To("GET"));
  impatient.Cancel();
  EXPECT_FAILS(impatient.Wait(), ErrCanceled);

  Answer(*peer, first);
  peer->ReadThrough(HeadEnd);
  Call third(transport, To("GET"));
  second.Cancel();  // Its connection is lost, but not its place.
  EXPECT_FAILS(second.Wait(), ErrCanceled);
  Answer(*server.Accept(), third);
}

TEST_F(TransportTest, CancellationEndsEveryWait) {
  Call awaitingHead(transport, To("GET"));
  auto silent = server.Accept();
  silent->ReadThrough(HeadEnd);
  awaitingHead.Cancel();
  EXPECT_FAILS(awaitingHead.Wait(), "context canceled");
  EXPECT_EQ(MUST(silent->ReadToEnd()), "");

  Call uploading(transport, To("PUT", "/", {}, std::string(32 << 20, 'x')));
  auto deaf = server.Accept();
  deaf->ReadThrough(HeadEnd);
  uploading.Cancel();
  EXPECT_FAILS(uploading.Wait(), "context canceled");

  Call shakingHands(transport, OutgoingRequest("GET", "https://" + server.Address()));
  auto mute = server.Accept();
  mute->Read(1);
  shakingHands.Cancel();
  EXPECT_FAILS(shakingHands.Wait(), "context canceled");

  Call reading(transport, To("GET"));
  auto slow = server.Accept();
  slow->Send("HTTP/1.1 200 OK\r\n\r\nat hand");
  const Result<Response> response = reading.Wait();
  reading.Cancel();
  EXPECT_FAILS(BodyOf(response), "context canceled");
  EXPECT_FAILS(BodyOf(response), "context canceled");
}

TEST_F(TransportTest, LimitsTheHandshake) {
  Call call(TransportWith({.TLSHandshakeTimeout = 10s}), OutgoingRequest("GET", "https://" + server.Address()));
  clock.AwaitTimers(1);
  clock.Advance(10s);
  const Result<Response> response = call.Wait();
  EXPECT_FAILS(response, "http: TLS handshake timeout");
  EXPECT_TRUE(net::IsTimeout(response.Err()));
}

TEST_F(TransportTest, LimitsTheWaitForTheHeadFromTheEndOfTheRequest) {
  const auto body = std::make_shared<testkit::FedBody>();
  Request request = To("POST");
  request.Body = body;
  Call call(TransportWith({.ResponseHeaderTimeout = 30s}), request);
  auto peer = server.Accept();
  peer->ReadThrough(HeadEnd);
  clock.Advance(1h);
  body->Pieces.Close();
  EXPECT_EQ(peer->Read(5), "0\r\n\r\n");

  clock.AwaitTimers(1);
  clock.Advance(30s);
  const Result<Response> response = call.Wait();
  EXPECT_FAILS(response, "http: timeout awaiting response headers");
  EXPECT_TRUE(net::IsTimeout(response.Err()));
  EXPECT_FALSE(response.Is(ErrCanceled));
}

TEST_F(TransportTest, StreamsBothBodiesAtOnceAndOutlivesItsTransport) {
  const auto body = std::make_shared<testkit::FedBody>();
  Request request = To("POST");
  request.Body = body;
  Call call(TransportWith({.ResponseHeaderTimeout = 30s}), request);
  auto peer = server.Accept();
  peer->Send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
  const Result<Response> response = call.Wait();

  for (const std::string word : {"one", "two"}) {
    body->Pieces.Offer(word);
    peer->ReadThrough(word);
    peer->Send("3\r\n" + word + "\r\n");
    std::string echo(3, ' ');
    ASSERT_OK(io::ReadFull(*response->Body, echo));
    EXPECT_EQ(echo, word);
  }
  body->Pieces.Close();
  peer->ReadThrough("0\r\n\r\n");
  clock.Advance(1h);  // The limit was for the head only.
  peer->Send("0\r\n\r\n");
  EXPECT_EQ(MUST(BodyOf(response)), "");
}

TEST_F(TransportTest, HearsAResponseThatComesBeforeTheBodyIsSent) {
  const auto stalled = std::make_shared<testkit::FedBody>();
  Request endless = To("PUT");
  endless.Body = stalled;
  for (const Request& request : {endless, To("PUT", "/", {}, std::string(32 << 20, 'x'))}) {
    Call call(transport, request);
    auto peer = server.Accept();
    peer->ReadThrough(HeadEnd);
    peer->Send("HTTP/1.1 413 Too Large\r\nContent-Length: 2\r\n\r\nno");
    EXPECT_EQ(MUST(BodyOf(call.Wait())), "no");
    EXPECT_OK(peer->ReadToEnd());  // Half a request is on it, so the connection is closed.
  }
  stalled->Pieces.Close();
}

TEST_F(TransportTest, NeverCompletesARequestWhoseBodyHasAnotherLength) {
  const std::pair<int64_t, std::string> cases[] = {
      {9, "http: request has a ContentLength of 9 but a body of 5 bytes"},
      {3, "http: request has a ContentLength of 3 but a longer body"},
  };
  for (const auto& [length, expected] : cases) {
    Request request = To("POST");
    request.Body = std::make_shared<io::StringReader>("12345");
    request.ContentLength = length;
    EXPECT_FAILS(transport->RoundTrip(request), expected);
    const std::string received = MUST(server.Accept()->ReadToEnd());
    EXPECT_LT(std::ssize(text::Cut(received, HeadEnd).After), length);
  }
}

TEST_F(TransportTest, HoldsTheBodyBackUntilTheServerWantsIt) {
  const auto expecting = [this] { return To("POST", "/", {{"Expect", "100-continue"}}, "body"); };
  const TransportOptions options{.ExpectContinueTimeout = 1s, .IdleConnTimeout = 0s};

  Call invited(TransportWith(options), expecting());
  auto inviting = server.Accept();
  inviting->Send("HTTP/1.1 100 Continue\r\n\r\n");
  inviting->ReadThrough("\r\n\r\nbody");

  Call ignored(TransportWith(options), expecting());
  auto silent = server.Accept();
  clock.AwaitTimers(1);
  clock.Advance(1s);
  silent->ReadThrough("\r\n\r\nbody");

  Call refused(TransportWith(options), expecting());
  auto refusing = server.Accept();
  refusing->Send("HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n");
  EXPECT_EQ(refused.Wait()->StatusCode, 401);
  EXPECT_THAT(MUST(refusing->ReadToEnd()), Not(HasSubstr("body")));
}

TEST_F(TransportTest, HandsOverAnUpgradedConnection) {
  transport = NewTransport({.MaxConnsPerHost = 1});
  Call call(transport, To("GET", "/", {{"Connection", "Upgrade"}, {"Upgrade", "echo"}}));
  auto peer = server.Accept();
  peer->ReadThrough(HeadEnd);
  peer->Send("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: echo\r\n\r\nhi");
  const Result<Response> response = call.Wait();

  std::string greeting(2, ' ');
  EXPECT_EQ(MUST(response->Upgraded->Read(Context::Background(), greeting)), 2);
  EXPECT_EQ(greeting, "hi");
  ASSERT_OK(response->Upgraded->Write(Context::Background(), "ho"));
  EXPECT_EQ(peer->Read(2), "ho");
  Warm(transport);  // The upgraded connection no longer counts.
}

// A proxy that reads requests drops what it doesn't know, so a request for another protocol goes past it.
TEST_F(TransportTest, TunnelsAnUpgradeThroughAProxy) {
  transport = NewTransport({.Proxy = ProxyByRules({.HTTPProxy = server.URL()})});
  Call call(transport, OutgoingRequest("GET", "http://db.test/", {{"Connection", "Upgrade"}, {"Upgrade", "echo"}}));
  auto proxy = server.Accept();
  EXPECT_THAT(proxy->ReadThrough(HeadEnd), testing::StartsWith("CONNECT db.test:80 HTTP/1.1\r\n"));
  proxy->Send("HTTP/1.1 200 OK\r\n\r\n");
  EXPECT_THAT(proxy->ReadThrough(HeadEnd), testing::StartsWith("GET / HTTP/1.1\r\nHost: db.test\r\n"));
  proxy->Send(Okay);
  EXPECT_EQ(MUST(BodyOf(call.Wait())), "ok");

  // The tunnel stays open, but is of no use to requests that the proxy reads.
  Call plain(transport, OutgoingRequest("GET", "http://db.test/"));
  auto other = server.Accept();
  EXPECT_THAT(other->ReadThrough(HeadEnd), testing::StartsWith("GET http://db.test/ HTTP/1.1\r\n"));
  other->Send(Okay);
  EXPECT_EQ(MUST(BodyOf(plain.Wait())), "ok");
}

TEST_F(TransportTest, NamesARefusedConnection) {
  const std::string address = text::Format("127.0.0.1:%d", lumeris::testkit::FreePort());
  EXPECT_FAILS(transport->RoundTrip(OutgoingRequest("GET", "http://" + address)),
               "dial tcp " + address + ": connect: connection refused");
}

void Echo(ResponseWriter& writer, Request& request) {
  writer.Write(request.Body ? MUST(io::ReadAll(*request.Body)) : "nothing").Ignore();
}

net::CertPool Trusting(std::string_view root) {
  net::CertPool pool;
  pool.AppendCertsFromPEM(root);
  return pool;
}

TEST(TransportOverTLS, VerifiesTheServer) {
  const auto peer = testkit::TestServer::WithTLS(Echo);
  const net::CertPool own = Trusting(peer.Root());
  const std::pair<net::TLSConfig, bool> cases[] = {
      {{}, false},
      {{.RootCAs = net::CertPool()}, false},
      {{.RootCAs = own}, true},
      {{.RootCAs = own, .ServerName = "localhost"}, true},
      {{.RootCAs = own, .ServerName = "other.example"}, false},
      {{.InsecureSkipVerify = true}, true},
  };
  for (const auto& [tls, accepted] : cases) {
    const Result<std::string> body = BodyOf(NewTransport({.TLS = tls})->RoundTrip(OutgoingRequest("GET", peer.URL())));
    if (accepted) {
      EXPECT_EQ(MUST(body), "nothing");
    } else {
      EXPECT_FAILS(body, HasSubstr("failed to verify certificate"));
    }
  }
}

TEST(TransportOverTLS, ReachesAProxyUnderItsOwnName) {
  const auto proxy = testkit::TestServer::WithTLS([](ResponseWriter& writer, Request& request) {
    writer.Write(text::Concat(request.RequestURI, " ", request.Header.Get("Proxy-Authorization"))).Ignore();
  });
  const Sender transport = NewTransport({.Proxy = ProxyByRules({.HTTPProxy = "https://a:b@" + proxy.Address()}),
                                         .TLS = {.RootCAs = Trusting(proxy.Root()), .ServerName = "db.test"}});
  EXPECT_EQ(MUST(BodyOf(transport->RoundTrip(OutgoingRequest("GET", "http://me:secret@db.test:81/x?y#z")))),
            "http://db.test:81/x?y Basic YTpi");
}

TEST(TransportOverTLS, ManyTasksShareFewConnections) {
  const auto peer = testkit::TestServer::WithTLS(Echo);
  std::atomic<int> dials = 0;
  const auto dial = [&](const Context& ctx, std::string_view address) {
    ++dials;
    return net::Dial(ctx, net::Network::TCP, address);
  };
  const Sender transport = NewTransport(
      {.Dial = dial, .TLS = {.RootCAs = Trusting(peer.Root())}, .MaxConnsPerHost = 3, .MaxIdleConnsPerHost = 3});

  tasks::Group group;
  for (char letter = 'a'; letter < 'i'; ++letter) {
    group.Start([&, letter](const Context&) -> Result<> {
      for (size_t size = 1; size < 1'000'000; size *= 3) {
        const std::string body(size, letter);
        const std::string echo = TRY(BodyOf(transport->RoundTrip(OutgoingRequest("POST", peer.URL(), {}, body))));
        EXPECT_TRUE(echo == body);
      }
      return {};
    });
  }
  EXPECT_OK(group.Wait());
  EXPECT_LT(dials, 20);  // For 104 requests. A starved upload task may cost a connection.
}

}  // namespace
}  // namespace lumeris::http
