#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

#include "alertmanager/notify/context_values.h"

namespace lumeris::alertmanager::dispatch {

/// Lets each group be told of by one dispatcher at a time. Shared by all that one alert manager has had: the next one
/// begins while the last may still be waiting for a contact point, and needs to know what was told there.
class GroupTurns {
 public:
  struct Ending {
    GroupTurns* Turns;

    void operator()(const notify::Key* key) const { Turns->End(*key); }
  };
  using Turn = std::unique_ptr<const notify::Key, Ending>;

  /// Waits until nobody else has this group's turn. `key` must outlive the answer.
  Result<Turn> Take(const Context& ctx, const notify::Key& key);

 private:
  void End(const notify::Key& key);

  std::mutex mutex;
  std::condition_variable anyEnded;
  std::set<notify::Key> taken;
};

}  // namespace lumeris::alertmanager::dispatch
