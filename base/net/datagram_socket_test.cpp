/*
 * Runs two UDP sockets on the loopback interface against each other, with callbacks of an input
 * watch in place of a receiving thread, and checks which addresses count as the machine's own or
 * as private. The callbacks report through a queue, on which the test waits.
 */
#include "base/net/datagram_socket.h"

#include "base/net/errors.h"
#include "base/net/host_addresses.h"
#include "base/net/input_watch.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"

namespace lumeris::net {
namespace {

TEST(DatagramSocket, SpeaksWithAnybodyWithoutAThread) {
  const CancelScope limited = Context::Background().WithTimeout(1min);
  const auto everywhere = MUST(ListenDatagrams({.Host = IP(), .Port = 0}));
  const auto here = MUST(ListenDatagrams({.Host = IP::V4(127, 0, 0, 1), .Port = 0}));
  tasks::Queue<std::string> arrived(10);
  const auto watch = MUST(InputWatch::Start(everywhere->Descriptor(), [&] {
    std::array<char, 100> buffer;
    // One notice may stand for several datagrams, so it reads until nothing is left.
    for (;;) {
      const Result<DatagramSocket::Received> received = everywhere->ReceiveNow(buffer);
      if (!received) {
        EXPECT_FAILS(received, ErrWouldBlock);
        return;
      }
      // Offered before the answer is sent, so the text is in the queue ahead of "answered", the
      // order expected below.
      arrived.Offer(std::string(buffer.data(), received->Size));
      // The sender is an IPv4 address and this socket an IPv6 one, so the answer also tests the
      // mapped form.
      EXPECT_OK(everywhere->Send("answer", received->From));
    }
  }));
  const auto answered = MUST(InputWatch::Start(here->Descriptor(), [&] { arrived.Offer("answered"); }));
  for (const std::string_view text : {"one", "two"}) {
    ASSERT_OK(here->Send(text, {.Host = IP::V4(127, 0, 0, 1), .Port = everywhere->LocalAddr().Port}));
    EXPECT_EQ(MUST(arrived.Receive(limited)), text);
    EXPECT_EQ(MUST(arrived.Receive(limited)), "answered");
  }
  watch->Stop();
  // After Stop, neither a new datagram nor Wake may run the callback, which would put "late" into
  // the queue.
  ASSERT_OK(here->Send("late", {.Host = IP::V4(127, 0, 0, 1), .Port = everywhere->LocalAddr().Port}));
  watch->Wake();
  EXPECT_EQ(arrived.Poll(), std::nullopt);
}

TEST(HostAddresses, BelongToThisMachineAndCanBeReached) {
  for (const IP& address : MUST(HostAddresses())) {
    EXPECT_FALSE(address.IsLoopback());
    // Binding succeeds only for an address that this machine has.
    EXPECT_OK(ListenDatagrams({.Host = address, .Port = 0})) << address.String();
  }
  if (const std::optional<IP> own = MUST(PrivateHostAddress())) {
    EXPECT_TRUE(IsPrivate(*own));
  }
  const std::pair<std::string_view, bool> cases[] = {
      {"10.1.2.3", true}, {"172.31.0.1", true},   {"172.32.0.1", false},   {"192.168.9.9", true},
      {"fd00::1", true},  {"2001:db8::1", false}, {"198.51.100.1", false}, {"100.64.0.1", true}};
  for (const auto& [address, isPrivate] : cases) {
    EXPECT_EQ(IsPrivate(*ParseIP(address)), isPrivate) << address;
  }
}

}  // namespace
}  // namespace lumeris::net
