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

// States as alert managers are told of them. `appURL` may be null; then nothing links to the rules.
//
// An alert manager ends an alert at the time that it was last told, unless it hears of it again before. That time
// counts from the moment of sending, and so does the next sending, for an evaluation may come late and take long.

/// Those of an evaluation's states that must be sent now. Notes in the manager that they were. Those that fire end
/// after `lifetime`, by which they must have been sent again.
definitions::PostableAlerts FromAlertStateToPostableAlerts(const std::vector<state::StatePtr>& states,
                                                           Duration lifetime, state::Manager& manager,
                                                           const url::URL* appURL, const tasks::Clock& clock);

/// The end, now, of those that were firing.
definitions::PostableAlerts FromAlertsStateToStoppedAlert(const std::vector<state::StatePtr>& states,
                                                          const url::URL* appURL, const tasks::Clock& clock);

/// What an alert manager has to know again after a restart. States that fire are alerts which go on, as if they were
/// sent now. Apart from those, only what somebody was told to fire counts: by its labels, under whichever name, it goes
/// on while the state is still that one, and has ended otherwise. An alert whose data are missing goes on, too, for
/// they may be back in a moment, and so does one whose rule was changed and not evaluated since.
definitions::PostableAlerts FromRestoredStates(const std::vector<state::RestoredRule>& rules,
                                               const notifier::IsToldToFire& isToldToFire,
                                               const setting::UnifiedAlertingSettings& cfg, const url::URL* appURL,
                                               const tasks::Clock& clock);

}  // namespace lumeris::ngalert::schedule
