/*
 * Checks exclusion under contention, and that an exclusive waiter who is canceled stops blocking
 * sharers.
 */
#include "base/tasks/shared_mutex.h"

#include <thread>

#include "base/tasks/group.h"
#include "base/testkit/expect.h"

namespace lumeris::tasks {
namespace {

TEST(TaskSharedMutex, NobodySharesWhatOneHoldsAlone) {
  SharedMutex mutex;
  int first = 0;
  int second = 0;
  Group group;
  for (int i = 0; i < 4; ++i) {
    group.Start([&](const Context& ctx) -> Result<> {
      for (int j = 0; j < 100; ++j) {
        const auto lock = TRY(mutex.Lock(ctx));
        ++first;
        // Invites a switch while `first` is one ahead of `second`, the state that a sharer let in
        // too early would see.
        std::this_thread::yield();
        ++second;
      }
      return {};
    });
    group.Start([&](const Context& ctx) -> Result<> {
      for (int j = 0; j < 100; ++j) {
        const auto lock = TRY(mutex.LockShared(ctx));
        EXPECT_EQ(first, second);
      }
      return {};
    });
  }
  EXPECT_OK(group.Wait());
  EXPECT_EQ(second, 400);
}

TEST(TaskSharedMutex, WhoGivesUpWaitingToBeAloneLetsTheOthersIn) {
  SharedMutex mutex;
  const auto shared = MUST(mutex.LockShared({}));
  Group alone;
  alone.Start([&](const Context& ctx) { return mutex.Lock(ctx).Status(); });
  // Whether the task waits already or has not begun, it can't get the mutex, because `shared` is
  // held to the end of the test.
  alone.Cancel();
  EXPECT_FAILS(alone.Wait(), ErrCanceled);
  // A second share succeeds only if the canceled waiter has taken back its count.
  EXPECT_OK(mutex.LockShared({}));
}

}  // namespace
}  // namespace lumeris::tasks
