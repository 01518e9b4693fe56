#include "base/tasks/mutex.h"

#include <thread>

#include "base/tasks/group.h"
#include "base/testkit/expect.h"

namespace lumeris::tasks {
namespace {

TEST(TaskMutex, AdmitsOneTaskAtATime) {
  Mutex mutex;
  int count = 0;
  Group group;
  for (int i = 0; i < 8; ++i) {
    group.Start([&](const Context& ctx) -> Result<> {
      for (int j = 0; j < 100; ++j) {
        const auto lock = TRY(mutex.Lock(ctx));
        const int seen = count;
        std::this_thread::yield();
        count = seen + 1;
      }
      return {};
    });
  }
  EXPECT_OK(group.Wait());
  EXPECT_EQ(count, 800);
}

TEST(TaskMutex, AWaiterLeavesWithItsContext) {
  Mutex mutex;
  const auto held = MUST(mutex.Lock({}));
  Group waiter;
  waiter.Start([&](const Context& ctx) { return mutex.Lock(ctx).Status(); });
  waiter.Cancel();
  EXPECT_FAILS(waiter.Wait(), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::tasks
