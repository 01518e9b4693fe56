#pragma once

#include <vector>

#include "base/time/duration.h"
#include "pkg/services/store/entity_events.h"

namespace lumeris::searchV2 {

/// Which events of the log were applied. Their ids are given out before they are committed, so one can turn up below
/// others that were applied long ago. What is missing below those is therefore waited for.
class AppliedEvents {
 public:
  /// All events up to `last` count as applied.
  explicit AppliedEvents(int64_t last = 0) : last(last) {}

  /// The highest id that was applied.
  int64_t Last() const { return last; }

  /// The ids below `Last` that may still turn up, in ascending order. That is normally nothing, and never more than
  /// there were events in the time for which they are waited for.
  std::vector<store::EventRange> Missing() const;

  void Add(int64_t id, Instant now);

  /// Waits no longer for ids that have been missing since `then` or before: their events were rolled back.
  void GiveUpMissingSince(Instant then);

  bool operator==(const AppliedEvents&) const = default;

 private:
  struct Gap {
    store::EventRange Ids;
    Instant Since;

    bool operator==(const Gap&) const = default;
  };

  int64_t last;
  std::vector<Gap> gaps;  ///< By ascending id.
};

}  // namespace lumeris::searchV2
