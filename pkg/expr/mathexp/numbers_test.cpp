/*
 * Checks that the parts one supply hands out don't overlap, in small and in large blocks.
 */
#include "pkg/expr/mathexp/numbers.h"

#include <algorithm>

#include "base/testkit/expect.h"

namespace lumeris::mathexp {
namespace {

TEST(NumberSupply, GivesEachSeriesRoomOfItsOwn) {
  for (const size_t expected : {size_t{0}, size_t{10'000'000}}) {
    NumberSupply supply(expected);
    std::vector<std::shared_ptr<double[]>> taken;
    // The 2'100'000 is more than even a large block holds, and 0 must work too.
    const std::vector<size_t> sizes{10, 100'000, 0, 200'000, 2'100'000, 10};
    for (const size_t size : sizes) {
      taken.push_back(supply.Take(size));
      // Each part holds its own number, so an overlap would spoil a count below.
      std::fill_n(taken.back().get(), size, static_cast<double>(taken.size()));
    }
    for (size_t i = 0; i < sizes.size(); ++i) {
      EXPECT_EQ(std::count(taken[i].get(), taken[i].get() + sizes[i], i + 1), sizes[i]);
    }
  }
}

}  // namespace
}  // namespace lumeris::mathexp
