/*
 * Decides whether silences mute an alert, and keeps the result in the marker for the next time.
 * While the version of the silences is unchanged, only those found before are looked up again;
 * otherwise all are matched against the labels. The marker is written only when something differs.
 */
#include "alertmanager/silence/silencer.h"

#include <algorithm>

#include "alertmanager/silence/silences.h"
#include "alertmanager/types/marker.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"

namespace lumeris::alertmanager::silence {
namespace {

/// The active and pending silences that apply to an alert, of which `known` tells what was found last.
Silences::Answer Find(const Silences& silences, const types::LabelSet& labels, const types::AlertStatus& known) {
  Query query{.States = {types::SilenceState::Active, types::SilenceState::Pending}};
  if (known.SilencesVersion == silences.Version()) {
    query.IDs = known.SilencedBy;
    // Pending ones are included because they may have started since.
    query.IDs->insert(query.IDs->end(), known.PendingSilences.begin(), known.PendingSilences.end());
    if (query.IDs->empty()) {
      return {{}, known.SilencesVersion};
    }
    // One of them may have been replaced just now.
    if (Silences::Answer answer = silences.Query(query); answer.Version == known.SilencesVersion) {
      return answer;
    }
    // Left in place, the old ids would limit the full search and hide new silences.
    query.IDs.reset();
  }
  query.Matches = &labels;
  return silences.Query(query);
}

}  // namespace

bool Silencer::Mutes(const types::LabelSet& labels) {
  const types::Fingerprint alert = labels.Fingerprint();
  const types::AlertStatus known = marker.Status(alert);
  const Silences::Answer answer = Find(silences, labels, known);

  const Time now = clock.Now();
  std::vector<std::string> active;
  std::vector<std::string> pending;
  for (const Silences::SilencePtr& silence : answer.Silences) {
    // Sorted anew by the present time: both ends count as active, and a silence that has just
    // ended falls into neither list.
    if (now < silence->StartsAt) {
      pending.push_back(silence->Id);
    } else if (now <= silence->EndsAt) {
      active.push_back(silence->Id);
    }
  }
  // The lists are compared with the stored ones below, where another order would look like a
  // change.
  std::ranges::sort(active);
  std::ranges::sort(pending);
  if (!answer.Silences.empty()) {
    logger.Debug("determined current silences state", "now", now, "total", answer.Silences.size(), "active",
                 active.size(), "pending", pending.size());
  }

  // Taken before `active` is moved away.
  const bool mutes = !active.empty();
  if (answer.Version != known.SilencesVersion || active != known.SilencedBy || pending != known.PendingSilences) {
    marker.SetActiveOrSilenced(alert, answer.Version, std::move(active), std::move(pending));
  }
  return mutes;
}

}  // namespace lumeris::alertmanager::silence
