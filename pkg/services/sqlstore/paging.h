#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace lumeris::sqlstore {

/// The number of rows before a page of `limit` rows, where pages count from `firstPage`. The numbers come from
/// requests: a page before the first is the first, and one beyond all numbers is empty.
constexpr int64_t PageOffset(int64_t limit, int64_t page, int64_t firstPage = 1) {
  if (limit <= 0 || page <= firstPage) {
    return 0;
  }
  return limit * std::min(page - firstPage, std::numeric_limits<int64_t>::max() / limit);
}

}  // namespace lumeris::sqlstore
