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

/// Those of an evaluation's states that must be sent now. Notes in the manager that they were.
definitions::PostableAlerts FromAlertStateToPostableAlerts(const std::vector<state::StatePtr>& states,
                                                           state::Manager& manager, const url::URL* appURL,
                                                           const tasks::Clock& clock);

/// The end, now, of those that were firing.
definitions::PostableAlerts FromAlertsStateToStoppedAlert(const std::vector<state::StatePtr>& states,
                                                          const url::URL* appURL, const tasks::Clock& clock);

}  // namespace lumeris::ngalert::schedule
