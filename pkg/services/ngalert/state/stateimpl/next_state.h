#pragma once

#include "pkg/services/ngalert/state/state.h"

namespace lumeris::ngalert::state {

/// The state that follows on an evaluation's result. The labels and annotations stay as they are, except that a failed
/// query is added to them.
State NextState(State state, const models::AlertRule& rule, const eval::Result& result);

/// The state of an alert that the evaluation says nothing about, though it may go on. `result` is any of the
/// evaluation's.
State ContinueState(State state, const models::AlertRule& rule, const eval::Result& result);

/// The last state of an alert whose series is gone. If the alert was resolved before, it keeps that end.
State ResolveState(State state, const Time& now);

}  // namespace lumeris::ngalert::state
