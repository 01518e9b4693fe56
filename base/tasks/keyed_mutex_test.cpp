#include "base/tasks/keyed_mutex.h"

#include "base/testkit/expect.h"

namespace lumeris::tasks {
namespace {

TEST(KeyedMutex, HoldsUpOnlyThoseWhoWantTheSameKey) {
  // Under an ended context a lock is had only where there is nothing to wait for.
  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  KeyedMutex<std::string> locks;
  Mutex::Guard held = MUST(locks.Lock({}, "a"));
  EXPECT_FAILS(locks.Lock(ended, "a"), ErrCanceled);
  EXPECT_OK(locks.Lock(ended, "b"));
  held.reset();
  EXPECT_OK(locks.Lock(ended, "a"));
}

}  // namespace
}  // namespace lumeris::tasks
