#pragma once

#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

/// The state that follows on an evaluation's result. Labels and annotations stay as they are, but for what a failed
/// query adds to them.
State NextState(State state, const models::AlertRule& rule, const eval::Result& result);

/// The end of an alert whose series is gone.
State EndState(State state, const Time& now);

}  // namespace lumeris::ngalert::state
