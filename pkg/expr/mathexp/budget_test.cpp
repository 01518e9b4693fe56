#include "pkg/expr/mathexp/budget.h"

#include <array>

#include "base/testkit/expect.h"
#include "pkg/expr/mathexp/testkit/values.h"

namespace lumeris::mathexp {
namespace {

TEST(Budget, MuchMoreThanWasAnsweredNeedsAPlace) {
  const Value number = testkit::NumberOf({}, 1);
  const Value series = testkit::SeriesOf("a", {}, std::vector<std::pair<int64_t, NullableFloat>>(1'000));
  const struct {
    Results Answered;
    size_t Points;
    size_t Values;
    bool NeedsPlace;
  } cases[] = {
      {{}, 100'000, 1, false},
      {{}, 100'101, 1, true},
      {{}, 1, 1'000, false},
      {{}, 1, 1'001, true},
      {{std::vector(50, series)}, 1'000, 500, false},
      {{std::vector(50, series)}, 1'000, 700, true},
      {{std::vector(5'000, number)}, 1, 50'000, false},
      {{std::vector(5'000, number)}, 150'000, 1, true},
  };
  std::array<tsdb::Allowance, 10> others;  // They have all points.
  for (tsdb::Allowance& other : others) {
    ASSERT_OK(other.TakePoints({}, 1));
  }
  for (const auto& [answered, points, values, needsPlace] : cases) {
    const CancelScope left = Context().WithCancel();
    left.Cancel();
    Budget budget(tsdb::WithAllowance(left));
    budget.Raise(answered);
    const Result<> taken = budget.Take(points, values);
    EXPECT_EQ(taken.Is(ErrCanceled), needsPlace) << points << " points, " << values << " values";
    EXPECT_EQ(taken.Ok(), !needsPlace);
  }
}

}  // namespace
}  // namespace lumeris::mathexp
