#pragma once

#include <vector>

#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::definitions {
struct PostableAlerts;
}
namespace lumeris::ngalert::state {
class Manager;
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
// An alert manager ends an alert at the time that it was last told, unless it hears of it again before. Evaluations may
// be late and slow. So both that time and the next sending count from the moment of the last one, and not from the time
// for which an evaluation was scheduled, as the states' own times do.

/// Those of an evaluation's states that must be sent now. Notes in the manager that they were. An alert that goes on
/// ends after `lifetime`, which is longer than it may take until the next one is sent.
definitions::PostableAlerts FromAlertStateToPostableAlerts(const std::vector<state::StatePtr>& states,
                                                           Duration lifetime, state::Manager& manager,
                                                           const url::URL* appURL, const tasks::Clock& clock);

/// The end, now, of those that were firing.
definitions::PostableAlerts FromAlertsStateToStoppedAlert(const std::vector<state::StatePtr>& states,
                                                          const url::URL* appURL, const tasks::Clock& clock);

}  // namespace lumeris::ngalert::schedule
