#pragma once

#include <cstdint>
#include <string_view>

#include "base/time/time.h"

namespace lumeris::alertmanager::types {

enum class SilenceState : uint8_t { Pending, Active, Expired };

/// "pending", "active" or "expired".
std::string_view String(SilenceState state);

/// As the API shows it. At the instant of its end a silence has expired here, but the silence store still obeys it.
SilenceState CalcSilenceState(const Time& start, const Time& end, const Time& now);

}  // namespace lumeris::alertmanager::types
