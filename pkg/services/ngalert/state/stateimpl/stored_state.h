#pragma once

#include "pkg/services/ngalert/models/alert_instance.h"
#include "pkg/services/ngalert/state/state.h"
#include "pkg/services/ngalert/state/stateimpl/descriptions.h"

namespace lumeris::ngalert::state {

models::SaveAlertInstanceCommand SaveCommand(const State& state, models::InstanceLabels labels);

/// The labels under which a state is saved.
models::InstanceLabels KeyOf(const State& state);

/// `descriptions` are those of the rule, and null if it has been deleted.
StatePtr Restore(const models::AlertInstance& instance, const models::AlertRule& rule, Descriptions* descriptions);

}  // namespace lumeris::ngalert::state
