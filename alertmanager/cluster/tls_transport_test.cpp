/*
 * Runs the TLS transport over real loopback sockets, with a fresh certificate authority and
 * transport for each test. Tests reach that transport through a second one made by `Listen`,
 * through bytes sent by `Talk`, or through the openssl program. What it refuses shows in a closed
 * connection and a line of the captured log. Its timeouts follow a manual clock, while `Limited`
 * bounds the waits of the tests in real time.
 */
#include "alertmanager/cluster/tls_transport.h"

#include <deque>

#include "alertmanager/cluster/clusterpb/cluster.h"
#include "base/net/dial.h"
#include "base/net/testkit/certificates.h"
#include "base/net/tls.h"
#include "base/prom/registry.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/byte_order.h"

namespace lumeris::alertmanager::cluster {
namespace {

using clusterpb::MemberlistMessage;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;

/// Ends a test that waits in vain.
Context Limited() {
  // The scopes stay here until the program ends, so a context remains usable after the call that
  // made it. A deque keeps its elements in place as it grows.
  static std::deque<CancelScope> scopes;
  return scopes.emplace_back(Context::Background().WithTimeout(1min));
}

class TLSTransportTest : public testing::Test {
 protected:
  // Port 0 lets transports run side by side. All trust the same authority, so they accept each
  // other's certificates.
  Result<std::unique_ptr<gossip::Transport>> Listen(const std::string& address, prom::Registry& metrics) {
    return NewTLSTransport(
        Limited(), log, clock, metrics, address, 0,
        {.ServerConfig = {.CertFile = cert, .KeyFile = key, .CurvePreferences = {net::TLSCurve::P384}},
         .ClientConfig = {.CAFile = ca}});
  }

  std::string Address() const { return address.String(); }

  /// Sends bytes as a stranger would.
  std::unique_ptr<net::Conn> Talk(std::string_view bytes) {
    // The stranger has no authority to check against, and the server asks for no client
    // certificate by default. The handshake thus succeeds and the bytes reach the code that reads
    // frames.
    const auto context = MUST(net::TLSContext::ForClient({.InsecureSkipVerify = true}));
    auto conn = MUST(net::TLSConn::Client(MUST(net::Dial(Limited(), net::Network::TCP, Address())), context, ""));
    MUST(conn->Write(Limited(), bytes));
    return conn;
  }

  // Four little-endian bytes of length, then the message: one of 300 bytes starts with 2c 01 00
  // 00.
  static std::string Frame(const MemberlistMessage& message) {
    const std::string encoded = MUST(protobuf::Marshal(message));
    std::string frame;
    text::AppendLittleEndian(frame, uint32_t(encoded.size()));
    return frame + encoded;
  }

  // An end of stream and a reset both count as closed. A timeout doesn't, since the peer then
  // still holds the connection open.
  static bool IsClosed(net::Conn& conn) {
    std::array<char, 1> buffer;
    const Result<size_t> count = conn.Read(Limited(), buffer);
    return count.Or(0) == 0 && !count.Is(ErrDeadlineExceeded);
  }

  const testkit::TempFolder folder;
  const net::testkit::Authority authority;
  const net::testkit::Credentials credentials = authority.Issue();
  const std::string ca = folder.Write("ca.pem", authority.Root());
  const std::string cert = folder.Write("cert.pem", credentials.Certificate);
  const std::string key = folder.Write("key.pem", credentials.Key);

  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  // Members are built from top to bottom and destroyed in reverse. The transport must stay below
  // the files, clock, log and registry that `Listen` hands to it.
  const std::unique_ptr<gossip::Transport> transport = MUST(Listen("127.0.0.1", registry));
  const net::Address address = MUST(transport->FinalAdvertiseAddr("", 0));
};

TEST_F(TLSTransportTest, CarriesPacketsAndStreams) {
  prom::Registry otherRegistry;
  const auto other = MUST(Listen("127.0.0.1", otherRegistry));
  const net::Address otherAddress = MUST(other->FinalAdvertiseAddr("", 0));
  for (const std::string packet : {"one", "two"}) {
    ASSERT_OK(other->WriteTo(Limited(), packet, address));
    const gossip::ReceivedPacket received = MUST(transport->PacketCh().Receive(Limited()));
    EXPECT_EQ(received.Bytes, packet);
    // The sender is known by the address it listens on, not by the passing port of its outgoing
    // connection.
    EXPECT_EQ(received.From.String(), otherAddress.String());
  }
  const auto near = MUST(other->DialTimeout(Limited(), Address(), 10s));
  ASSERT_OK(near->Write(Limited(), "hello"));
  const auto far = MUST(transport->StreamCh().Receive(Limited()));
  std::array<char, 10> buffer;
  EXPECT_EQ(MUST(far->Read(Limited(), buffer)), 5);

  ASSERT_OK(other->Shutdown());
  EXPECT_FAILS(other->WriteTo(Limited(), "late", address), "failed to dial: connection pool closed");
  ASSERT_OK(transport->Shutdown());
}

TEST_F(TLSTransportTest, CutsOffWhatItCantRead) {
  // The fourth case is the largest length four bytes can hold. The last one announces one byte,
  // 0x0a, which opens a protobuf field whose length is missing; its size is given as 5 because a
  // plain literal would end at the first zero byte.
  const struct {
    std::string Bytes;
    std::string Reason;
  } cases[] = {
      {Frame({"v9", clusterpb::MessageKind::STREAM, "", "", ""}), "tls memberlist message version incompatible"},
      {Frame({"v0.1.0", clusterpb::MessageKind(2), "", "", ""}), "could not read from either stream or packet channel"},
      {Frame({"v0.1.0", clusterpb::MessageKind::PACKET, "here", "x", ""}),
       "error parsing packet sender address: address here: missing port in address"},
      {"\xff\xff\xff\xff", "a message of 4294967295 bytes is too large"},
      {std::string("\1\0\0\0\x0a", 5), "error parsing message: unexpected EOF"},
  };
  for (const auto& [bytes, reason] : cases) {
    EXPECT_TRUE(IsClosed(*Talk(bytes))) << reason;
    // The line is looked up as soon as the close is seen, so the transport has to log before it
    // closes.
    EXPECT_THAT(log.Lines(), Contains("debug error reading from connection err=" + reason));
  }
  // One byte of the four that make a length, so the reader waits for more. The packet sent next
  // shows that this connection was taken in; advancing the clock sooner could come before its
  // timeout had started.
  const auto halfway = Talk("\x05");
  ASSERT_OK(transport->WriteTo(Limited(), "to itself", address));
  EXPECT_EQ(MUST(transport->PacketCh().Receive(Limited())).Bytes, "to itself") << "the first was admitted before it";
  clock.Advance(10s);
  EXPECT_TRUE(IsClosed(*halfway));
  ASSERT_OK(transport->Shutdown());
}

TEST_F(TLSTransportTest, ObeysItsSettingsTowardsOtherPrograms) {
  // The server takes P-384 alone, so a client that offers only P-256 shares no curve with it and
  // openssl exits with an error. Because of `-verify_return_error`, success also means that the
  // certificate was verified.
  for (const auto& [curve, isWelcome] : {std::pair("P-384", true), std::pair("P-256", false)}) {
    const auto outcome = testkit::Run({.Arguments = {"openssl", "s_client", "-connect", Address(), "-CAfile", ca,
                                                     "-verify_return_error", "-groups", curve}});
    EXPECT_EQ(outcome.Status == 0, isWelcome) << outcome.Output;
  }
  ASSERT_OK(transport->Shutdown());
}

TEST_F(TLSTransportTest, RefusesBadSettings) {
  prom::Registry other;
  EXPECT_FAILS(Listen("localhost", other), "invalid bind address \"localhost\"");
  // This address is reserved for documentation, so binding to it fails. The rest of the message
  // comes from the system and is left open.
  EXPECT_FAILS(Listen("192.0.2.1", other), HasSubstr("failed to start TLS listener on \"192.0.2.1\" port 0: "));
  EXPECT_FAILS(NewTLSTransport({}, log, clock, other, "127.0.0.1", 0, {}),
               "invalid TLS server config: tls: no certificates configured");
  ASSERT_OK(transport->Shutdown());
}

}  // namespace
}  // namespace lumeris::alertmanager::cluster
