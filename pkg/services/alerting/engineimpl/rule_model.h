#pragma once

#include <cstdint>
#include <string_view>

#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/condition.h"

namespace lumeris::alerting {

/// Reads the settings of an alert. All failures are `ValidationError`s. A channel whose id is not among `channels` is
/// left out, which `warnUnresolved` has logged.
Result<Rule> NewRuleFromDBAlert(const models::Alert& alert, const ChannelUIDs& channels,
                                const ConditionFactories& conditions, bool warnUnresolved);

/// Reads how often a rule is evaluated: a whole number of s, m, h or d.
Result<int64_t> GetTimeDurationStringToSeconds(std::string_view text);

/// Reads how long a rule is pending. Failures are `ValidationError`s.
Result<Duration> GetForValue(std::string_view text);

}  // namespace lumeris::alerting
