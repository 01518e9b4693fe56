/*
 * Exercises connections, listeners and name lookups over real sockets on the local machine, so
 * that bytes and error texts pass through the operating system. The stream and datagram tests open
 * the receiving side first, since dialling needs an address that somebody holds, and compare what
 * ReadSome gets there. Two more check how waits end and how failures are worded. The resolver
 * tests put a UDP socket in the place of a name server and run one side in a task group, as
 * question and answer must proceed at the same time.
 */
#include <poll.h>

#include <array>

#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/listener.h"
#include "base/net/resolver.h"
#include "base/net/system.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::net {
namespace {

using testing::HasSubstr;

const Context Forever;

// Makes one read of at most 100 bytes and cuts the string to what came, so an empty result is the
// end of a stream. With the default context nothing but the connection's own deadline or closing
// ends the wait.
Result<std::string> ReadSome(Conn& conn, const Context& ctx = Forever) {
  std::string bytes(100, '\0');
  bytes.resize(TRY(conn.Read(ctx, bytes)));
  return bytes;
}

TEST(Socket, CarriesStreams) {
  const lumeris::testkit::TempFolder folder;
  const std::string port = std::to_string(lumeris::testkit::FreePort());
  const struct {
    Network network;
    std::string listenOn;
    std::string dial;
  } cases[] = {
      {Network::TCP, "127.0.0.1:" + port, "localhost:" + port},
      {Network::TCP, ":" + port, "127.0.0.1:" + port},
      {Network::Unix, folder / "socket", folder / "socket"},
      {Network::Unix, "@" + folder.Path(), "@" + folder.Path()},
  };
  // Both TCP cases use the same port, so the second must be able to listen right after the first
  // listener and its connections are gone.
  for (const auto& test : cases) {
    SCOPED_TRACE(test.listenOn);
    const auto listener = MUST(Listen(Forever, test.network, test.listenOn));
    const auto client = MUST(Dial(Forever, test.network, test.dial));
    const auto server = MUST(listener->Accept(Forever));
    EXPECT_EQ(server->RemoteAddr().String(), client->LocalAddr().String());

    ASSERT_OK(client->Write(Forever, "ping"));
    // This ends one direction alone: the server reads the rest, then an empty string, and can
    // still answer.
    client->CloseWrite();
    EXPECT_EQ(MUST(ReadSome(*server)), "ping");
    EXPECT_EQ(MUST(ReadSome(*server)), "");
    ASSERT_OK(server->Write(Forever, "pong"));
    EXPECT_EQ(MUST(ReadSome(*client)), "pong");
  }
}

TEST(Socket, CarriesDatagrams) {
  const lumeris::testkit::TempFolder folder;
  for (const Network network : {Network::UDP, Network::UnixDatagram}) {
    // Port 0 lets the system choose a free port, so the sender has to ask the receiver for its
    // real address.
    const auto receiver = MUST(ListenPacket(Forever, network, IsUnix(network) ? folder / "socket" : "127.0.0.1:0"));
    const auto sender = MUST(Dial(Forever, network, receiver->LocalAddr().String()));
    ASSERT_OK(sender->Write(Forever, "one"));
    ASSERT_OK(sender->Write(Forever, "two"));
    // Two writes must arrive as two reads; a stream would be free to deliver "onetwo" at once.
    EXPECT_EQ(MUST(ReadSome(*receiver)), "one");
    EXPECT_EQ(MUST(ReadSome(*receiver)), "two");
  }
}

TEST(Socket, WaitsEndWithDeadlineContextAndClose) {
  const auto listener = MUST(Listen(Forever, Network::TCP, "127.0.0.1:0"));
  // Nobody has accepted yet, but the system completes the connection while it waits in the
  // listener's queue.
  const auto conn = MUST(Dial(Forever, Network::TCP, listener->Addr().String()));
  std::array<char, 1> byte{};
  EXPECT_FAILS(conn->ReadNow(byte), ErrWouldBlock);

  conn->SetDeadline(tasks::DeadlineAfter(5ms));
  const Error timeout = ReadSome(*conn).Err();
  EXPECT_EQ(timeout.Text(), "read tcp " + listener->Addr().String() + ": i/o timeout");
  EXPECT_TRUE(IsTimeout(timeout));
  EXPECT_NE(timeout.As<OpError>(), nullptr);

  // The deadline has passed and would end the following calls too, before their contexts could.
  conn->SetDeadline(Never);
  EXPECT_FAILS(ReadSome(*conn, Forever.WithTimeout(5ms)), ErrDeadlineExceeded);
  // The text is far larger than the socket buffers, and nobody reads, so the write gets stuck
  // until its context ends.
  EXPECT_FAILS(conn->Write(Forever.WithTimeout(5ms), std::string(50'000'000, 'x')), ErrDeadlineExceeded);

  // Taking this connection out of the queue leaves the later Accept with nothing to return.
  // Holding it keeps the peer open, so that the last read can't end because the other side went
  // away.
  const auto neverRead = MUST(listener->Accept(Forever));
  tasks::Timer closer(tasks::Clock::System(), [&] {
    conn->Close();
    listener->Close();
  });
  tasks::Group accepting;
  accepting.Start([&](const Context& ctx) { return listener->Accept(ctx).Status(); });
  // Set after the accepting task is started, so that closing can interrupt waits that are under
  // way: the read below and the Accept in the group.
  closer.Set(5ms);
  EXPECT_FAILS(ReadSome(*conn), ErrClosed);
  EXPECT_FAILS(conn->Write(Forever, "x"), ErrClosed);
  EXPECT_FAILS(accepting.Wait(), ErrClosed);
}

TEST(Socket, SaysWhyItCannotDialOrListen) {
  const std::string unused = "127.0.0.1:" + std::to_string(lumeris::testkit::FreePort());
  EXPECT_FAILS(Dial(Forever, Network::TCP, unused), "dial tcp " + unused + ": connect: connection refused");
  EXPECT_FAILS(Dial(Forever, Network::TCP, "db"), "dial tcp: address db: missing port in address");
  // 65536 is one more than the largest port number.
  EXPECT_FAILS(Dial(Forever, Network::TCP, "db:65536"), "dial tcp: address 65536: invalid port");
  // The part after the first colon stands where a port should, and it holds a password. The error
  // may name what follows the @ but not the password.
  EXPECT_FAILS(Dial(Forever, Network::TCP, "ann:secret@db"), "dial tcp: address db: invalid port");
  EXPECT_FAILS(Dial(Forever, Network::TCP, "secret@db.invalid:1"),
               testing::AllOf(HasSubstr("lookup db.invalid: "), testing::Not(HasSubstr("secret"))));
  EXPECT_FAILS(Dial(Forever, Network::TCP, unused, {.Timeout = 1ns}), ErrTimeout);
  EXPECT_FAILS(Dial(Forever, Network::Unix, std::string(200, 'x')), HasSubstr("file name too long"));

  // This comes after the dials to the same address, which need it to be unused to be refused.
  const auto listener = MUST(Listen(Forever, Network::TCP, unused));
  EXPECT_FAILS(Listen(Forever, Network::TCP, unused), "listen tcp " + unused + ": bind: address already in use");

  const lumeris::testkit::TempFolder folder;
  const std::string stale = folder.Write("socket", "");
  EXPECT_FAILS(Listen(Forever, Network::Unix, stale), "listen unix " + stale + ": bind: address already in use");
  // The path holds an ordinary file. The failed Listen must not have removed it to make room.
  EXPECT_OK(os::Stat(stale));
}

/// A name server that knows "db.test" as 192.0.2.7 and nothing else.
Result<> AnswerQuestions(const Context& ctx, const Conn& socket) {
  using namespace std::string_literals;
  for (;;) {
    TRY(tasks::WaitForDescriptor(ctx, socket.Descriptor(), POLLIN));
    system::SocketAddress asker;
    std::string message(512, '\0');
    message.resize(recvfrom(socket.Descriptor(), message.data(), message.size(), 0, asker.Raw(), &asker.Size));
    // The reply reuses the question's message, so the identifier in its first two bytes matches.
    // The two bytes after it are the DNS flags, whose last four bits are the outcome: 0 for
    // success, 3 for a name that doesn't exist.
    message.replace(2, 2, message.contains("\2db\4test") ? "\x81\x80" : "\x81\x83");
    const std::string question = "\2db\4test\0\0\1\0\1"s;
    // A question for "db.test" with another record type isn't found here and goes back as a
    // success without answers.
    if (const size_t start = message.find(question); start != std::string::npos) {
      message.resize(start + question.size());  // Some askers append a record of their own.
      // These are the low bytes of two counts in the header: one answer now follows, and no
      // additional records, since the resize has cut them off. With the question at offset 12, 25
      // bytes stay and the answer adds 16.
      message[7] = 1;
      message[11] = 0;
      message += "\xc0\x0c\0\1\0\1\0\0\0\1\0\4\xc0\0\2\7"s;
    }
    sendto(socket.Descriptor(), message.data(), message.size(), 0, asker.Raw(), asker.Size);
  }
}

TEST(Resolver, AsksTheNameServer) {
  const auto socket = MUST(ListenPacket(Forever, Network::UDP, "127.0.0.1:0"));
  tasks::Group answering;
  answering.Start([&](const Context& ctx) { return AnswerQuestions(ctx, *socket); });
  const std::string server = socket->LocalAddr().String();
  EXPECT_EQ(MUST(LookupIP(Forever, "db.test.", server)), std::vector{IP::V4(192, 0, 2, 7)});
  EXPECT_FAILS(LookupIP(Forever, "other.test.", server), "lookup other.test.: no such host");
}

TEST(Resolver, GivesUpWithItsContextOnASilentNameServer) {
  const auto silent = MUST(ListenPacket(Forever, Network::UDP, "127.0.0.1:0"));
  tasks::Group asking;
  asking.Start([&](const Context& ctx) { return LookupIP(ctx, "db.test.", silent->LocalAddr().String()).Status(); });
  // Reading the question first shows that the lookup has sent it and now depends on a reply, so
  // the cancellation meets it there.
  EXPECT_THAT(MUST(ReadSome(*silent)), HasSubstr("\2db\4test"));
  asking.Cancel();
  EXPECT_FAILS(asking.Wait(), "lookup db.test.: context canceled");
  EXPECT_FAILS(LookupIP(Forever, ""), ErrNoSuchHost);
}

}  // namespace
}  // namespace lumeris::net
