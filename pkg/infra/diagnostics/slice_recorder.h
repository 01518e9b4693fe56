#pragma once

#include <sys/types.h>

#include <optional>
#include <unordered_map>
#include <vector>

#include "base/tasks/activity.h"
#include "pkg/infra/diagnostics/call_stack.h"

namespace lumeris::diagnostics {

/// One activity of one thread.
struct Slice {
  tasks::Activity::Kind Kind;
  const char* Name;
  pid_t Thread;
  CallStack Origin;  ///< Of a wait its stack, of a task its starter, else empty.
  Instant Start;
  Instant End = Never;
  std::optional<Duration> ThreadTimeAtStart{};  ///< The processor time that the thread had used by then.
  std::optional<Duration> ThreadTimeAtEnd{};
};

/// Gathers the activities of all threads for as long as it lives. Safe to use from any thread.
class SliceRecorder {
 public:
  struct Batch {
    std::vector<Slice> Slices;
    int64_t Dropped = 0;  ///< For want of room.
  };

  SliceRecorder();
  SliceRecorder(const SliceRecorder&) = delete;
  SliceRecorder& operator=(const SliceRecorder&) = delete;
  ~SliceRecorder();

  /// Leaves out what the calling thread does from now on.
  void IgnoreThisThread();

  /// The slices that have ended since the last call.
  Batch TakeFinished();

  /// Also the slices that are still going on. For the last call.
  Batch TakeAll();

 private:
  class Hub;

  void Finish(Slice slice);

  // Guarded by the hub's mutex.
  pid_t ignoredThread = 0;
  std::unordered_map<const tasks::Activity*, Slice> unfinished;
  Batch finished;
};

}  // namespace lumeris::diagnostics
