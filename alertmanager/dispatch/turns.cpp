/*
 * Hands out turns by receiver and group: Take blocks while the same pair is taken, and End frees
 * the pair and wakes the waiters.
 */
#include "alertmanager/dispatch/turns.h"

#include "base/tasks/wait.h"

namespace lumeris::alertmanager::dispatch {

Result<GroupTurns::Turn> GroupTurns::Take(const Context& ctx, const std::string& receiver, const notify::Key& group) {
  const Name turn(receiver, group);
  std::unique_lock lock(mutex);
  TRY(tasks::WaitUntil(ctx, lock, anyEnded, [&] { return !taken.contains(turn); }));
  return Turn(&*taken.insert(turn).first, {this});
}

void GroupTurns::End(const Name& turn) {
  const std::lock_guard lock(mutex);
  taken.erase(taken.find(turn));
  // Waiters for different pairs share this condition, so waking just one might wake the wrong one.
  anyEnded.notify_all();
}

}  // namespace lumeris::alertmanager::dispatch
