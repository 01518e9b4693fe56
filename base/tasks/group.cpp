#include "base/tasks/group.h"

#include "base/errors/guard.h"
#include "base/tasks/activity.h"
#include "base/tasks/pool.h"
#include "base/tasks/thread.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

Group::~Group() {
  Cancel();
  Wait().Ignore();
}

bool Group::Start(Task task) {
  {
    const std::lock_guard lock(mutex);
    ++running;
  }
  const void* const starter = __builtin_return_address(0);
  const Result<> submitted = errors::Guard([&] {
    Submit([this, starter, task = std::move(task)]() mutable {
      Result<> outcome = errors::Guard([&] {
        const Activity running(Activity::Kind::Task, "task", starter);
        return task(scope);
      });
      LogIfCaught("Task failed hard", outcome);
      task = nullptr;  // What it captured goes before anybody learns that it has ended.
      Finish(std::move(outcome));
    });
  });
  if (!submitted) {
    Finish(errors::Format("cannot start a task: %w", submitted.Err()));
  }
  return submitted.Ok();
}

void Group::Finish(Result<> outcome) {
  std::unique_lock lock(mutex);
  if (!outcome && firstFailure.Ok()) {
    firstFailure = outcome;
    if (onFailure == OnFailure::CancelOthers) {
      lock.unlock();
      scope.Cancel(outcome.Err());
      lock.lock();
    }
  }
  if (--running == 0) {
    allEnded.notify_all();
  }
}

Result<> Group::Wait() {
  std::unique_lock lock(mutex);
  TRY(WaitUntil(Context::Background(), lock, allEnded, [this] { return running == 0; }));
  return firstFailure;
}

}  // namespace lumeris::tasks
