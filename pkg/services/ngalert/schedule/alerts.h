#pragma once

#include <vector>

#include "pkg/services/ngalert/notifier/alertmanagers.h"
#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {
class Manager;
struct RestoredRule;
}  // namespace lumeris::ngalert::state
namespace lumeris::setting {
struct UnifiedAlertingSettings;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::url {
struct URL;
}

namespace lumeris::ngalert::schedule {

// States as the alerts that are sent to alert managers. `appURL` may be null; then no alert links to its rule.
//
// An alert manager resolves an alert at the `EndsAt` that it got last, unless it gets the alert again before. That time
// counts from the moment of sending, and so does the next sending, for an evaluation may come late and take long.

/// The alerts for those of an evaluation's states that must be sent now. Notes in `manager` that they were. Firing ones
/// expire after `lifetime`, by which they must have been sent again.
definitions::PostableAlerts FromAlertStateToPostableAlerts(const std::vector<state::StatePtr>& states,
                                                           Duration lifetime, state::Manager& manager,
                                                           const url::URL* appURL, const tasks::Clock& clock);

/// The alerts for those states that were firing, resolved as of now.
definitions::PostableAlerts FromAlertsStateToStoppedAlert(const std::vector<state::StatePtr>& states,
                                                          const url::URL* appURL, const tasks::Clock& clock);

/// The alerts that an alert manager must get back after a restart. An `Alerting` state becomes a firing alert, as if it
/// were sent now. Other alerts are included only if `isNotifiedAsFiring` knows their labels, under the name of the
/// rule, of missing data or of an error. They still fire if the state is of that kind, if the rule was changed and not
/// evaluated since, or, under the rule's name, if data are missing, for these may be back in a moment. Else they are
/// resolved.
definitions::PostableAlerts FromRestoredStates(const std::vector<state::RestoredRule>& rules,
                                               const notifier::IsNotifiedAsFiring& isNotifiedAsFiring,
                                               const setting::UnifiedAlertingSettings& cfg, const url::URL* appURL,
                                               const tasks::Clock& clock);

}  // namespace lumeris::ngalert::schedule
