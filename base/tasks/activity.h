#pragma once

#include <atomic>

#include "base/time/duration.h"

namespace lumeris::tasks {

class Activity;

/// Hears of every activity, on the thread that is at it and possibly under that thread's locks. It must be quick,
/// must not throw, and must not begin activities itself.
class ActivityObserver {
 public:
  virtual void Began(const Activity&) {}
  /// May also come for an activity that began before this observer was added.
  virtual void Ended(const Activity& activity, Instant end) = 0;

 protected:
  ~ActivityObserver() = default;

 private:
  friend class Activity;

  ActivityObserver* next = nullptr;
};

/// Marks, for profiles and execution traces, what its thread does until the end of the scope. While nobody observes,
/// that costs one load and a branch. It leaves `errno` alone.
class Activity {
 public:
  enum class Kind { Task, Wait, SystemCall };

  /// Adds an observer for the rest of the process's life, so it must never be destroyed.
  static void Observe(ActivityObserver& observer);

  /// `name` is a literal. `origin` is a return address in the code on whose behalf it happens, if the stack hides that.
  Activity(Kind kind, const char* name, const void* origin = nullptr) : Type(kind), Name(name), Origin(origin) {
    if (observers.load(std::memory_order_relaxed) != nullptr) [[unlikely]] {
      Begin();
    }
  }
  Activity(const Activity&) = delete;
  Activity& operator=(const Activity&) = delete;
  ~Activity() {
    if (start != Never) [[unlikely]] {
      End();
    }
  }

  Instant Start() const { return start; }

  const Kind Type;
  const char* const Name;
  const void* const Origin;

 private:
  void Begin();
  void End() const;

  static inline std::atomic<ActivityObserver*> observers = nullptr;
  Instant start = Never;
};

/// Makes a system call as an activity.
template <class Call>
auto SystemCall(const char* name, Call call) {
  const Activity activity(Activity::Kind::SystemCall, name);
  return call();
}

}  // namespace lumeris::tasks
