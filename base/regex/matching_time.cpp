#include "base/regex/matching_time.h"

#include "base/os/thread_time.h"
#include "base/regex/allowance.h"

namespace lumeris::regex {
namespace {

/// Most steps take a hundredth of that.
constexpr Duration LongestStep = 10ns;

/// Looking at the clock takes as long as an ordinary match.
constexpr size_t StepsBetweenLooks = 1'000'000;

}  // namespace

MatchingTime::MatchingTime(const Context& ctx, Duration limit) : ctx(ctx), end(os::ThreadTime() + limit) {}

Result<> MatchingTime::Take(size_t steps) {
  TRY(ctx.Check());
  unmeasured += steps;
  if (unmeasured < StepsBetweenLooks) {
    return {};
  }
  unmeasured = 0;
  const Duration left = end - os::ThreadTime();
  return static_cast<int64_t>(steps) * LongestStep < left ? Result<>() : ErrTooLargeTogether;
}

}  // namespace lumeris::regex
