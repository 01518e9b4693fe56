#pragma once

#include <string>
#include <utility>

#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/turns.h"

namespace lumeris::alertmanager::dispatch {

/// Lets each receiver be told of a group by one dispatcher at a time. Shared by all that one alert manager has had: the
/// next one begins while the last may still be waiting for a contact point, and needs to know what was told there.
///
/// Routes with equal matchers share the keys of their groups, so the receiver belongs to it.
class GroupTurns final : public notify::Turns<std::pair<std::string, notify::Key>> {
 public:
  GroupTurns() : Turns(0) {}
};

}  // namespace lumeris::alertmanager::dispatch
