#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::sqlstore {

/// The most rows or ids in one statement; servers limit the number of its arguments.
inline constexpr size_t BatchSize = 500;

/// Calls `Result<> work(std::vector<T>& batch)` with copies of `size` items at a time, until it fails.
template <class T, class Work>
Result<> Batch(const std::vector<T>& items, Work work, size_t size = BatchSize) {
  for (size_t start = 0; start < items.size(); start += size) {
    const size_t end = std::min(start + size, items.size());
    std::vector<T> batch(items.begin() + start, items.begin() + end);
    TRY(work(batch));
  }
  return {};
}

}  // namespace lumeris::sqlstore
