#pragma once

#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

/// The state that follows on an evaluation's result. What the alert says of itself stays as it is, but for what a
/// failed query adds to it.
State NextState(State state, const models::AlertRule& rule, const eval::Result& result);

/// The state of an alert that the evaluation says nothing about, though it may go on. `result` is any of the
/// evaluation's.
State ContinueState(State state, const models::AlertRule& rule, const eval::Result& result);

/// The end of an alert whose series is gone. One that has ended before keeps its end.
State EndState(State state, const Time& now);

}  // namespace lumeris::ngalert::state
