#pragma once

#include <string>
#include <utility>

#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/turns.h"

namespace lumeris::alertmanager::dispatch {

/// Lets one dispatcher at a time notify a receiver of a group. Shared by all dispatchers of one alert manager: a new
/// one begins while the last may still be waiting for a contact point, and needs to know what was sent there.
///
/// Routes with equal matchers share the keys of their groups, so the receiver is a part of the key here.
class GroupTurns final : public notify::Turns<std::pair<std::string, notify::Key>> {
 public:
  GroupTurns() : Turns(0) {}
};

}  // namespace lumeris::alertmanager::dispatch
