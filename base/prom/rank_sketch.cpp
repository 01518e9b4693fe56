/*
 * Keeps a short sorted summary of a stream, from which approximate quantiles are read. New values
 * wait in an unsorted batch; a full batch or a question sorts it, merges it into the entries and
 * then folds neighbours together. A question therefore changes the sketch, so callers on several
 * threads need a lock around both.
 */
#include "base/prom/rank_sketch.h"

#include <algorithm>
#include <cmath>

namespace lumeris::prom {
namespace {

constexpr size_t BatchSize = 500;

}  // namespace

void RankSketch::Add(double value) {
  pending.push_back(value);
  if (pending.size() == BatchSize) {
    MergePending();
  }
}

double RankSketch::ValueAt(double rank) {
  MergePending();
  if (entries.empty()) {
    return NAN;
  }
  const auto total = static_cast<double>(count);
  // With 100 values, an error of 0.05 and rank 0.5 this is 50 + 5 = 55, and the scan stops at the
  // first entry that might rank beyond 55.
  const double highestAllowed = std::ceil(rank * total) + error * total;
  double answer = entries.front().value;
  uint64_t lowestRank = 0;
  for (const Entry& entry : entries) {
    lowestRank += entry.width;
    if (static_cast<double>(lowestRank + entry.uncertainty) > highestAllowed) {
      break;
    }
    answer = entry.value;
  }
  return answer;
}

void RankSketch::MergePending() {
  std::ranges::sort(pending);
  std::vector<Entry> merged;
  merged.reserve(entries.size() + pending.size());
  auto next = entries.begin();
  for (const double value : pending) {
    for (; next != entries.end() && next->value <= value; ++next) {
      merged.push_back(*next);
    }
    // The new value may rank anywhere up to just below the highest rank of `next`; past the last
    // entry its rank is exact.
    merged.push_back({value, 1, next == entries.end() ? 0 : next->width + next->uncertainty - 1});
  }
  merged.insert(merged.end(), next, entries.end());
  entries = std::move(merged);
  count += pending.size();
  pending.clear();
  Compress();
}

void RankSketch::Compress() {
  // An entry is folded into its successor while their joint span stays within this limit, 10 for
  // 100 values at an error of 0.05.
  const auto limit = static_cast<uint64_t>(2 * error * static_cast<double>(count));
  size_t kept = 0;
  for (Entry entry : entries) {
    // The first entry stays, as the exact minimum.
    while (kept > 1 && entries[kept - 1].width + entry.width + entry.uncertainty <= limit) {
      entry.width += entries[--kept].width;
    }
    entries[kept++] = entry;
  }
  entries.resize(kept);
}

}  // namespace lumeris::prom
