#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "brelko/session.h"

namespace lumeris::migrations::accesscontrol {

/// The most rows or ids in one statement; servers limit the number of its arguments.
inline constexpr size_t InsertBatchSize = 500;

/// Calls `Result<> work(std::vector<T>& batch)` with copies of `InsertBatchSize` items at a time, until it fails.
template <class T, class Work>
Result<> Batch(const std::vector<T>& items, Work work) {
  for (size_t start = 0; start < items.size(); start += InsertBatchSize) {
    const size_t end = std::min(start + InsertBatchSize, items.size());
    std::vector<T> batch(items.begin() + start, items.begin() + end);
    TRY(work(batch));
  }
  return {};
}

/// Inserts any number of records, none included, and answers how many rows that made.
template <class T>
Result<int64_t> InsertInBatches(brelko::Session& session, const std::vector<T>& rows) {
  int64_t inserted = 0;
  TRY(Batch(rows, [&](std::vector<T>& batch) -> Result<> {
    inserted += TRY(session.InsertMulti(batch));
    return {};
  }));
  return inserted;
}

}  // namespace lumeris::migrations::accesscontrol
