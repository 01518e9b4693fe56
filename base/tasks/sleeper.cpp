#include "base/tasks/sleeper.h"

#include "base/errors/guard.h"
#include "base/tasks/activity.h"
#include "base/tasks/pool.h"
#include "base/tasks/thread.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

/// Lies on the stack of the thread that runs the function, and so survives a task that its own function destroys.
struct Sleeper::Run {
  const std::thread::id Thread = std::this_thread::get_id();
  std::unique_ptr<Function> Orphan;
};

Sleeper::Sleeper(Clock& clock, Function function, const Context& parent)
    : clock(clock),
      maker(__builtin_return_address(0)),
      function(std::make_unique<Function>(std::move(function))),
      scope(parent.WithCancel()),
      timer(clock, [this] { Wake(); }) {}

Sleeper::~Sleeper() {
  Stop();
  if (current != nullptr) {
    current->Orphan = std::move(function);
  }
}

void Sleeper::Wake() {
  const std::lock_guard lock(mutex);
  if (scope.IsDone()) {
    return;
  }
  woken = true;
  if (!submitted) {
    Submit();
  }
}

void Sleeper::WakeOn(const Source& source) {
  watchers.emplace_front(source, [this] { Wake(); });
  if (source.IsReadyNow()) {
    Wake();
  }
}

void Sleeper::Stop() {
  Cancel();
  std::unique_lock lock(mutex);
  if (current == nullptr || current->Thread != std::this_thread::get_id()) {
    WaitUntil(Context::Background(), lock, ended, [this] { return !submitted; }).Ignore();
  }
}

void Sleeper::Submit() {
  submitted = errors::Guard([this] { tasks::Submit([this] { RunWhileWoken(); }); }).Ok();
  if (!submitted) {
    // The system has no thread to give, which was logged. `retry` leaves the caller's setting of `timer` alone.
    if (!retry) {
      retry = std::make_unique<Timer>(clock, [this] { Wake(); });
    }
    retry->Set(1s);
  }
}

void Sleeper::RunWhileWoken() {
  Run run;
  const Context ctx = scope;
  std::unique_lock lock(mutex);
  current = &run;
  while (woken && !scope.IsDone()) {
    woken = false;
    lock.unlock();
    const Result<> outcome = errors::Guard([&] {
      const Activity running(Activity::Kind::Task, "task", maker);
      (*function)(ctx);
    });
    LogIfCaught("Task failed hard", outcome);
    if (run.Orphan) {
      return;
    }
    lock.lock();
  }
  current = nullptr;
  submitted = false;
  ended.notify_all();
}

}  // namespace lumeris::tasks
