/*
 * Paces the repeats after a conflict: the first call sets a deadline on the monotonic clock, and
 * calls before it sleep for a random time below 100 ms.
 */
#include "pkg/services/provisioning/utils/conflicts.h"

#include "base/crypto/random.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::provisioning::utils {

Result<bool> Conflicts::Pause(const Context& ctx) {
  constexpr Duration Timeout = 10s;
  constexpr Duration LongestPause = 100ms;
  if (!end) {
    end = tasks::DeadlineAfter(Timeout);
  }
  if (tasks::Clock::System().Monotonic() >= *end) {
    return false;
  }
  TRY(tasks::Sleep(ctx, Duration(crypto::RandomBelow(LongestPause.count()))));
  return true;
}

}  // namespace lumeris::provisioning::utils
