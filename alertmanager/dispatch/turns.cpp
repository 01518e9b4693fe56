#include "alertmanager/dispatch/turns.h"

#include "base/tasks/wait.h"

namespace lumeris::alertmanager::dispatch {

Result<GroupTurns::Turn> GroupTurns::Take(const Context& ctx, const notify::Key& key) {
  std::unique_lock lock(mutex);
  TRY(tasks::WaitUntil(ctx, lock, anyEnded, [&] { return !taken.contains(key); }));
  taken.insert(key);
  return Turn(&key, {this});
}

void GroupTurns::End(const notify::Key& key) {
  const std::lock_guard lock(mutex);
  taken.erase(key);
  anyEnded.notify_all();
}

}  // namespace lumeris::alertmanager::dispatch
