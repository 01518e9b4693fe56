#pragma once

#include <vector>

#include "base/time/duration.h"
#include "pkg/services/store/entity_events.h"

namespace lumeris::searchV2 {

/// Which events of the log were applied. Their ids are given out before they are committed, so one can turn up below
/// others that were applied long ago. What is missing below those is therefore waited for.
class AppliedEvents {
 public:
  /// All up to this one.
  explicit AppliedEvents(int64_t last = 0) : last(last) {}

  /// The highest one.
  int64_t Last() const { return last; }

  /// What may still turn up below it, by ascending id. That is normally nothing, and never more than there were events
  /// in the time for which it is waited for.
  std::vector<store::EventRange> Missing() const;

  void Add(int64_t id, Instant now);

  /// Waits no longer for what has been missing since then or before: it was rolled back.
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
