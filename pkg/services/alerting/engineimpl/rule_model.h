#pragma once

#include <cstdint>
#include <string_view>

#include "pkg/services/alerting/condition.h"

namespace lumeris::alerting {

/// Reads the settings of an alert. All failures are `ValidationError`s.
Result<Rule> NewRuleFromDBAlert(const models::Alert& alert, const ConditionFactories& conditions);

/// Reads how often a rule is evaluated: a whole number of s, m, h or d.
Result<int64_t> GetTimeDurationStringToSeconds(std::string_view text);

/// Reads how long a rule is pending. Failures are `ValidationError`s.
Result<Duration> GetForValue(std::string_view text);

}  // namespace lumeris::alerting
