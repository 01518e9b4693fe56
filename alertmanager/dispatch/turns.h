#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

#include "alertmanager/notify/context_values.h"

namespace lumeris::alertmanager::dispatch {

/// Lets each receiver be told of a group by one dispatcher at a time. Shared by all that one alert manager has had: the
/// next one begins while the last may still be waiting for a contact point, and needs to know what was told there.
class GroupTurns {
 public:
  /// Routes with equal matchers share the keys of their groups, so the receiver belongs to it.
  using Name = std::pair<std::string, notify::Key>;

  struct Ending {
    GroupTurns* Turns;

    void operator()(const Name* turn) const { Turns->End(*turn); }
  };
  using Turn = std::unique_ptr<const Name, Ending>;

  /// Waits until nobody else has the turn to tell this receiver of the group.
  Result<Turn> Take(const Context& ctx, const std::string& receiver, const notify::Key& group);

 private:
  void End(const Name& turn);

  std::mutex mutex;
  std::condition_variable anyEnded;
  std::set<Name> taken;
};

}  // namespace lumeris::alertmanager::dispatch
