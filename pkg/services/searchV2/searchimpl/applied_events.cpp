/*
 * Keeps the highest applied id and the ranges still missing below it, each with the time at which
 * it was skipped.
 */
#include "pkg/services/searchV2/searchimpl/applied_events.h"

#include <algorithm>

namespace lumeris::searchV2 {

std::vector<store::EventRange> AppliedEvents::Missing() const {
  std::vector<store::EventRange> missing;
  missing.reserve(gaps.size());
  for (const Gap& gap : gaps) {
    missing.push_back(gap.Ids);
  }
  return missing;
}

void AppliedEvents::Add(int64_t id, Instant now) {
  if (id > last) {
    if (id > last + 1) {
      gaps.push_back({.Ids = {.First = last + 1, .Last = id - 1}, .Since = now});
    }
    last = id;
    return;
  }
  // The first gap that ends at or after the id is the only one that can hold it.
  const auto found = std::ranges::lower_bound(gaps, id, {}, [](const Gap& gap) { return gap.Ids.Last; });
  if (found == gaps.end() || id < found->Ids.First) {
    return;
  }
  const Gap gap = *found;
  auto place = gaps.erase(found);
  // For id 15 in 12-19, 16-19 goes in first and 12-14 before it, which keeps the order. Both keep
  // the old time, so a split doesn't prolong the wait.
  if (id < gap.Ids.Last) {
    place = gaps.insert(place, {.Ids = {.First = id + 1, .Last = gap.Ids.Last}, .Since = gap.Since});
  }
  if (gap.Ids.First < id) {
    gaps.insert(place, {.Ids = {.First = gap.Ids.First, .Last = id - 1}, .Since = gap.Since});
  }
}

void AppliedEvents::GiveUpMissingSince(Instant then) {
  std::erase_if(gaps, [&](const Gap& gap) { return gap.Since <= then; });
}

}  // namespace lumeris::searchV2
