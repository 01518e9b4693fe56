/*
 * Hands out room for numbers from shared blocks, and lays out the points of a series by time,
 * copying them only when they are out of order.
 */
#include "pkg/expr/mathexp/numbers.h"

#include <algorithm>
#include <numeric>

#include "base/os/memory.h"

namespace lumeris::mathexp {

std::shared_ptr<double[]> NumberSupply::Take(size_t count) {
  // The allocator has small blocks at hand. It would ask the system for large ones anyway.
  constexpr size_t SmallBlock = size_t{128} * 1024;
  if (count > size - used) {
    // A small supply that has used its 10 numbers and is asked for 100 makes a block of max(100,
    // 20).
    size = isLarge ? std::max(count, LargeBlock) : std::max(count, std::min(2 * size, SmallBlock));
    block = isLarge ? std::static_pointer_cast<double[]>(os::NewMemoryToFill(size * sizeof(double)))
                    : std::make_shared_for_overwrite<double[]>(size);
    used = 0;
  }
  // It shares ownership of the whole block, which therefore lives until its last part is let go,
  // even after the supply.
  std::shared_ptr<double[]> taken(block, block.get() + used);
  used += count;
  return taken;
}

SortedPoints::SortedPoints(const Series& series) : Times(series.Times()), Values(series.Values()) {
  if (std::ranges::is_sorted(Times)) {
    return;
  }
  std::vector<size_t> order(Times.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [this](size_t index) { return Times[index]; });
  for (const size_t index : order) {
    ownTimes.push_back(Times[index]);
    ownValues.push_back(Values[index]);
  }
  Times = ownTimes;
  Values = ownValues;
}

}  // namespace lumeris::mathexp
