/*
 * Runs TLS clients against an echo server over loopback TCP and checks who is let in, what the two
 * sides agree on and how a stream ends. An `EchoServer` takes one connection in a background task,
 * so a test that needs several connections builds several servers. `Connect` finishes the
 * handshake and so reports the client's verdict, while `Outcome` waits for the task and reports
 * the server's. A test that must tamper with the transport uses `Dial` and puts TLS on top itself.
 */
#include "base/net/tls.h"

#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/net/listener.h"
#include "base/net/testkit/certificates.h"
#include "base/net/testkit/fake_conn.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"

namespace lumeris::net {
namespace {

using testing::HasSubstr;

const Context Forever;

KeyPair Issue(const testkit::Authority& authority, const testkit::CertificateOptions& options = {}) {
  const testkit::Credentials credentials = authority.Issue(options);
  return MUST(KeyPair::FromPEM(credentials.Certificate, credentials.Key));
}

CertPool PoolOf(std::string_view pem) {
  CertPool pool;
  // One usable certificate is enough for true. Text and blocks that cannot be read are passed
  // over, as `VerifiesTheServer` relies on.
  EXPECT_TRUE(pool.AppendCertsFromPEM(pem));
  return pool;
}

/// A TLS server that sends back what it gets.
class EchoServer {
 public:
  explicit EchoServer(const TLSConfig& config) {
    // The TLS context is made in the capture, thus in the constructor's own thread, so a bad
    // configuration shows before the task starts. The task uses `listener` through `this`, which
    // works because `listener` is declared before `serving`: it exists earlier and is destroyed
    // later.
    serving.Start([this, tls = MUST(TLSContext::ForServer(config))](const Context& ctx) -> Result<> {
      // Only one connection is accepted. No handshake is asked for here, so it falls to the first
      // `Read`, and a refused client surfaces as that call's error and then as the `Outcome`.
      const auto conn = TRY(TLSConn::Server(TRY(listener->Accept(ctx)), tls));
      std::string buffer(10'000, '\0');
      // A count of 0 is the peer's orderly end and makes the task succeed. Any error leaves
      // through `TRY` instead.
      while (const size_t count = TRY(conn->Read(ctx, buffer))) {
        TRY(conn->Write(ctx, {buffer.data(), count}));
      }
      return {};
    });
  }

  Result<std::unique_ptr<Conn>> Dial() const { return net::Dial(Forever, Network::TCP, listener->Addr().String()); }

  Result<std::unique_ptr<TLSConn>> Connect(const TLSConfig& config, std::string_view host = "localhost") {
    const TLSContext tls = TRY(TLSContext::ForClient(config));
    auto conn = TRY(TLSConn::Client(TRY(Dial()), tls, host));
    // Without this call a certificate that fails verification would show only at the first read or
    // write, and `Connect` would seem to succeed.
    TRY(conn->Handshake(Forever));
    return conn;
  }

  Result<> Outcome() { return serving.Wait(); }

 private:
  // Port 0 lets the system choose a free port, which `Dial` then learns from `Addr`.
  std::unique_ptr<Listener> listener = MUST(Listen(Forever, Network::TCP, "127.0.0.1:0"));
  tasks::Group serving;
};

TEST(TLS, VerifiesTheServer) {
  const testkit::Authority authority;
  // The junk and the malformed block stand before the real root, so the cases below also show that
  // neither spoils the pool.
  const CertPool roots =
      PoolOf("junk\n-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n" + authority.Root());
  const testkit::Credentials pinned = authority.Issue();
  const KeyPair good = MUST(KeyPair::FromPEM(pinned.Certificate, pinned.Key));
  // The successes cover a name, an address, a pool that holds the server's own certificate instead
  // of its issuer, a `ServerName` that takes precedence over the host, and no verification at all,
  // where even the wrong host passes. Among the failures, an unset `RootCAs` and an empty pool end
  // alike: an empty pool trusts nobody rather than turning the check off.
  const struct {
    KeyPair certificate;
    TLSConfig client;
    std::string_view host;
    std::string_view outcome;
  } cases[] = {
      {good, {.RootCAs = roots}, "localhost", "(no error)"},
      {good, {.RootCAs = roots}, "127.0.0.1", "(no error)"},
      {good, {.RootCAs = PoolOf(pinned.Certificate)}, "localhost", "(no error)"},
      {good, {.RootCAs = roots, .ServerName = "localhost"}, "other", "(no error)"},
      {good, {.InsecureSkipVerify = true}, "other", "(no error)"},
      {good, {.RootCAs = roots}, "other", "hostname mismatch"},
      {good, {.RootCAs = roots}, "127.0.0.2", "IP address mismatch"},
      {good, {.RootCAs = roots}, "", "no server name"},
      {good, {}, "localhost", "unable to get local issuer"},
      {good, {.RootCAs = CertPool()}, "localhost", "unable to get local issuer"},
      {Issue(testkit::Authority()), {.RootCAs = roots}, "localhost", "unable to get local issuer"},
      {Issue(authority, {.Expired = true}), {.RootCAs = roots}, "localhost", "certificate has expired"},
  };
  for (const auto& test : cases) {
    EchoServer server({.Certificate = test.certificate});
    EXPECT_THAT(lumeris::testkit::ErrorText(server.Connect(test.client, test.host)), HasSubstr(test.outcome))
        << test.host;
  }
}

TEST(TLS, AsksClientsForCertificates) {
  const testkit::Authority authority;
  const std::optional<KeyPair> good = Issue(authority);
  const std::optional<KeyPair> foreign = Issue(testkit::Authority());
  // With `ClientCAs` given and no `ClientAuth`, the first row expects the same as
  // `RequireAndVerify`. `VerifyIfGiven` differs from it only for a client without a certificate,
  // and `RequireAny` takes the foreign one because it does not check the issuer.
  const struct {
    std::optional<TLSClientAuth> Wanted;
    bool AdmitsGood, AdmitsForeign, AdmitsNone;
  } cases[] = {{std::nullopt, true, false, false},
               {TLSClientAuth::None, true, true, true},
               {TLSClientAuth::Request, true, true, true},
               {TLSClientAuth::RequireAny, true, true, false},
               {TLSClientAuth::VerifyIfGiven, true, false, true},
               {TLSClientAuth::RequireAndVerify, true, false, false}};
  for (const auto& test : cases) {
    const auto admits = [&](const std::optional<KeyPair>& certificate) {
      EchoServer server(
          {.Certificate = Issue(authority), .ClientCAs = PoolOf(authority.Root()), .ClientAuth = test.Wanted});
      // The client's handshake can succeed although the server refuses: in TLS 1.3 the client is
      // done before the server has looked at its certificate. Hence the answer is taken from
      // `Outcome`.
      const auto conn = MUST(server.Connect({.Certificate = certificate, .InsecureSkipVerify = true}));
      // Ends the echo loop of a server that admits the client. Without it `Outcome` would wait
      // forever.
      conn->CloseWrite();
      return server.Outcome().Ok();
    };
    const int wanted = test.Wanted ? int(*test.Wanted) : -1;
    EXPECT_EQ(admits(good), test.AdmitsGood) << wanted;
    EXPECT_EQ(admits(foreign), test.AdmitsForeign) << wanted;
    EXPECT_EQ(admits(std::nullopt), test.AdmitsNone) << wanted;
  }
}

TEST(TLS, AgreesOnVersionSuiteAndProtocolInTheServersOrder) {
  // The key is RSA because the two older suites authenticate with RSA. The first suite belongs to
  // TLS 1.3, which does not tie suites to the kind of key.
  const TLSConfig config{.Certificate = Issue(testkit::Authority(), {.RSA = true}),
                         .CipherSuites = {"TLS_CHACHA20_POLY1305_SHA256", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA",
                                          "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384"},
                         .NextProtos = {"h2", "http/1.1"}};
  // The client lists "http/1.1" first and still gets "h2", so the server's order decides.
  const auto modern = MUST(EchoServer(config).Connect({.InsecureSkipVerify = true, .NextProtos = {"http/1.1", "h2"}}));
  EXPECT_EQ(modern->Version(), TLSVersion::V13);
  EXPECT_EQ(modern->CipherSuite(), "TLS_CHACHA20_POLY1305_SHA256");
  EXPECT_EQ(modern->NegotiatedProtocol(), "h2");

  // Up to TLS 1.2 the first suite is out of the running, and the CBC suite wins over GCM merely
  // because the server lists it earlier. The client offers no protocols, so none is agreed on.
  const auto older = MUST(EchoServer(config).Connect({.InsecureSkipVerify = true, .MaxVersion = TLSVersion::V12}));
  EXPECT_EQ(older->CipherSuite(), "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA");
  EXPECT_EQ(older->NegotiatedProtocol(), "");

  const TLSConfig ancient{.InsecureSkipVerify = true, .MinVersion = TLSVersion::V10, .MaxVersion = TLSVersion::V11};
  EXPECT_FAILS(EchoServer(config).Connect(ancient), HasSubstr("protocol version"));
}

TEST(TLS, ReadsAndWritesAtTheSameTime) {
  EchoServer server({.Certificate = Issue(testkit::Authority())});
  const auto conn = MUST(server.Connect({.InsecureSkipVerify = true}));
  const std::string sent(30'000'000, 'x');  // More than the sockets hold.
  // Writing needs a task of its own. The server stops reading while its echo is not taken, so a
  // client that wrote everything before its first read would block together with the server.
  tasks::Group writing;
  writing.Start([&](const Context& ctx) -> Result<> {
    TRY(conn->Write(ctx, sent));
    // The server then reads 0, finishes and closes, which in turn ends the read loop below.
    conn->CloseWrite();
    return {};
  });
  std::string buffer(50'000, '\0');
  size_t received = 0;
  while (const size_t count = MUST(conn->Read(Forever, buffer))) {
    received += count;
  }
  EXPECT_EQ(received, sent.size());
}

/// A connection on which no more than `Left` further bytes arrive.
struct CutConn final : testkit::FakeConn {
  explicit CutConn(std::unique_ptr<Conn> real) : Real(std::move(real)) {}

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override {
    // Asks for at most `Left` bytes, so the subtraction below cannot underflow. At 0 the real
    // connection is left alone and an end of stream is reported.
    const size_t count = Left > 0 ? TRY(Real->Read(ctx, buffer.first(std::min(buffer.size(), Left)))) : 0;
    Left -= count;
    return count;
  }
  Result<> Write(const Context& ctx, std::string_view bytes) override { return Real->Write(ctx, bytes); }

  const std::unique_ptr<Conn> Real;
  // The largest value there is, so a handshake passes uncut until a test lowers it.
  size_t Left = std::string::npos;
};

TEST(TLS, AnEndWithinARecordIsNoneOfThePeers) {
  // 5 bytes of header, 8 of nonce, 5 of text and 16 of tag make 34. This holds for AES-GCM in TLS
  // 1.2, hence the fixed version and suite below.
  constexpr size_t EchoSize = 34;  // "hello" with its header, nonce and tag.
  const TLSConfig config{.InsecureSkipVerify = true, .MaxVersion = TLSVersion::V12};
  for (size_t arriving = 0; arriving <= EchoSize; ++arriving) {
    EchoServer server(
        {.Certificate = Issue(testkit::Authority()), .CipherSuites = {"TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"}});
    auto transport = std::make_unique<CutConn>(MUST(server.Dial()));
    // The reference stays good after the move, since only the pointer changes hands and `conn`
    // keeps the object alive.
    size_t& left = transport->Left;
    const auto conn = MUST(TLSConn::Client(std::move(transport), MUST(TLSContext::ForClient(config)), ""));
    MUST(conn->Handshake(Forever));
    left = arriving;
    MUST(conn->Write(Forever, "hello"));
    std::string buffer(100, '\0');
    if (arriving == EchoSize) {
      EXPECT_EQ(MUST(conn->Read(Forever, buffer)), 5U);
    }
    // The cut falls between two records here, which reads as a plain end. With 1 to 33 bytes a
    // record has begun and is not complete, and that must be an error, or a truncated message
    // would pass for a whole one.
    if (arriving == 0 || arriving == EchoSize) {
      EXPECT_EQ(MUST(conn->Read(Forever, buffer)), 0U);
    } else {
      EXPECT_FAILS(conn->Read(Forever, buffer), io::ErrUnexpectedEOF);
    }
  }
}

TEST(TLS, RefusesUnusableSettings) {
  const testkit::Authority authority;
  // Each `Issue` makes a new key, so this certificate and this key come from different pairs.
  EXPECT_FAILS(KeyPair::FromPEM(authority.Issue().Certificate, authority.Issue().Key), HasSubstr("does not match"));
  EXPECT_FAILS(KeyPair::FromPEM("", authority.Issue().Key), HasSubstr("certificate input"));
  EXPECT_FAILS(TLSContext::ForClient({.CipherSuites = {"TLS_FAST"}}), "tls: unknown cipher suite \"TLS_FAST\"");
  EXPECT_FAILS(TLSContext::ForServer({}), "tls: no certificates configured");
  EXPECT_FALSE(CertPool().AppendCertsFromPEM("junk"));
}

}  // namespace
}  // namespace lumeris::net
