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

}  // namespace lumeris::ngalert::schedule
