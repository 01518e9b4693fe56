#include "base/net/outbox.h"

#include "base/crypto/random.h"
#include "base/net/dial.h"
#include "base/net/errors.h"
#include "base/net/listener.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::net {
namespace {

class OutboxTest : public testing::Test {
 protected:
  /// All that has reached the peer.
  std::string Take() {
    std::string bytes(16 << 20, '\0');
    bytes.resize(peer->ReadNow(bytes).Or(0));
    return bytes;
  }

  const Context ctx;
  const testkit::TempFolder folder;
  testkit::ManualClock clock;
  const std::unique_ptr<Listener> listener = MUST(Listen(ctx, Network::Unix, folder / "socket"));
  Outbox outbox{MUST(Dial(ctx, Network::Unix, folder / "socket")), 60s, clock};
  const std::unique_ptr<Conn> peer = MUST(listener->Accept(ctx));
};

TEST_F(OutboxTest, KeepsTheOrderOfWritesThatMeetABacklog) {
  std::string sent;
  std::string received;
  for (const size_t size : {1, 3'000'000, 1, 70'000, 0, 900'000}) {
    const std::string bytes = crypto::RandomBytes(size);
    sent += bytes;
    ASSERT_OK(outbox.Write(ctx, bytes));
    received += Take();
    ASSERT_OK(outbox.Deliver());
  }
  while (outbox.HasBacklog()) {
    received += Take();
    ASSERT_OK(outbox.Deliver());
  }
  EXPECT_TRUE(received + Take() == sent);
}

TEST_F(OutboxTest, KeepsACompanionUntilItsBytesAreTaken) {
  constexpr size_t Size = 8 << 20;
  const auto write = [&](size_t size) {
    const auto companion = std::make_shared<const int>();
    MUST(outbox.Write(ctx, std::string(size, 'x')));
    outbox.KeepUntilSent(companion);
    return std::weak_ptr(companion);
  };
  EXPECT_TRUE(write(1).expired());
  const std::weak_ptr<const int> first = write(Size);
  const std::weak_ptr<const int> second = write(Size);
  while (outbox.HasBacklog()) {
    ASSERT_EQ(first.expired(), outbox.BacklogSize() <= Size);
    ASSERT_FALSE(second.expired());
    Take();
    ASSERT_OK(outbox.Deliver());
  }
  EXPECT_TRUE(first.expired() && second.expired());
}

TEST_F(OutboxTest, CountsItsTimeoutFromTheLastByteThatWasTaken) {
  clock.Advance(60min);
  ASSERT_OK(outbox.Write(ctx, std::string(16 << 20, 'x')));
  for (int round = 0; round < 3; round++) {
    clock.Advance(59s);
    EXPECT_OK(outbox.Deliver());
    Take();
    EXPECT_OK(outbox.Deliver());
  }
  clock.Advance(59s);
  ASSERT_OK(outbox.Write(ctx, "more"));
  clock.Advance(1s);
  EXPECT_FAILS(outbox.Deliver(), ErrTimeout);
}

}  // namespace
}  // namespace lumeris::net
