#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/context/context.h"

namespace lumeris::tasks {

/// Tasks that run side by side and are joined together.
///
///   tasks::Group group(ctx);
///   for (Service* service : services) {
///     group.Start([service](const Context& ctx) { return service->Run(ctx); });
///   }
///   return group.Wait();
///
/// An exception that leaves a task is logged with its stack and counts as that task's failure. Destroying a group
/// cancels its tasks and waits for them, so declare it after everything that they use.
class Group {
 public:
  using Task = std::move_only_function<Result<>(const Context&)>;

  enum class OnFailure { CancelOthers, KeepGoing };

  explicit Group(const Context& parent = {}, OnFailure onFailure = OnFailure::CancelOthers)
      : scope(parent.WithCancel()), onFailure(onFailure) {}
  ~Group();

  /// Starts the task at once, with the group's context. May be called from any thread, also from a task.
  /// Returns false when the system has no thread for it, which counts as its failure.
  bool Start(Task task);

  /// Waits until all tasks have ended, and returns the first failure.
  Result<> Wait();

  void Cancel() { scope.Cancel(); }

  const Context& GetContext() const { return scope; }

 private:
  void Finish(Result<> outcome);

  CancelScope scope;
  const OnFailure onFailure;
  std::mutex mutex;
  std::condition_variable allEnded;
  size_t running = 0;
  Result<> firstFailure;
};

}  // namespace lumeris::tasks
