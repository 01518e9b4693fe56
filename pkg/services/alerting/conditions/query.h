#pragma once

#include "pkg/services/alerting/condition.h"

/// The kinds of conditions. There is one, "query".
namespace lumeris::alerting::conditions {

/// Asks a data source for the time up to now, makes one value of each series, and compares it.
Result<std::unique_ptr<const Condition>> NewQueryCondition(const simplejson::Json& model, int64_t index);

}  // namespace lumeris::alerting::conditions
