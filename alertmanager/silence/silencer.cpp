#include "alertmanager/silence/silencer.h"

#include <algorithm>

#include "alertmanager/silence/silences.h"
#include "alertmanager/types/marker.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"

namespace lumeris::alertmanager::silence {

bool Silencer::Mutes(const types::LabelSet& labels) {
  const types::Fingerprint alert = labels.Fingerprint();
  const types::AlertStatus known = marker.Status(alert);
  Query query{.States = {types::SilenceState::Active, types::SilenceState::Pending}};
  const bool isUpToDate = known.SilencesVersion == silences.Version();
  if (isUpToDate) {
    if (known.SilencedBy.empty() && known.PendingSilences.empty()) {
      return false;
    }
    query.IDs = known.SilencedBy;
    query.IDs->insert(query.IDs->end(), known.PendingSilences.begin(), known.PendingSilences.end());
  } else {
    query.Matches = &labels;
  }
  const Silences::Answer answer = silences.Query(query);

  const Time now = clock.Now();
  std::vector<std::string> active;
  std::vector<std::string> pending;
  for (const Silences::SilencePtr& silence : answer.Silences) {
    if (now < silence->StartsAt) {
      pending.push_back(silence->Id);
    } else if (now <= silence->EndsAt) {
      active.push_back(silence->Id);
    }
  }
  std::ranges::sort(active);
  std::ranges::sort(pending);
  if (!answer.Silences.empty()) {
    logger.Debug("determined current silences state", "now", now, "total", answer.Silences.size(), "active",
                 active.size(), "pending", pending.size());
  }

  const bool mutes = !active.empty();
  if (!isUpToDate || active != known.SilencedBy || pending != known.PendingSilences) {
    // What a change between the two questions did to the silences, the next look at this alert will find.
    marker.SetActiveOrSilenced(alert, isUpToDate ? known.SilencesVersion : answer.Version, std::move(active),
                               std::move(pending));
  }
  return mutes;
}

}  // namespace lumeris::alertmanager::silence
