#pragma once

#include <vector>

#include "pkg/services/alerting/condition.h"

namespace lumeris::alerting {

class AlertStore;

/// The rules of all organisations, without those that can't be built. What fails is logged. A database that hangs is a
/// failure after half a minute.
Result<std::vector<Rule>> FetchRules(const Context& ctx, AlertStore& alerts, const ConditionFactories& conditions);

}  // namespace lumeris::alerting
