/*
 * Records what threads do as slices, from the begin and end events of task activities. One hub
 * observes the activities and passes each event to the recorders registered at that time. A begun
 * slice waits in a recorder's unfinished map under the activity's address until its end moves it
 * to finished, which the Take methods empty. The hub's one mutex guards all recorders.
 */
#include "pkg/infra/diagnostics/slice_recorder.h"

#include <unistd.h>

#include <mutex>
#include <utility>

#include "base/os/thread_time.h"

namespace lumeris::diagnostics {
namespace {

constexpr size_t MaxFinishedSlices = 200'000;

Slice SliceOf(const tasks::Activity& activity, const void* caller) {
  thread_local const pid_t thread = gettid();
  Slice slice{activity.Type, activity.Name, thread, {}, activity.Start()};
  if (activity.Origin != nullptr) {
    slice.Origin = {reinterpret_cast<uintptr_t>(activity.Origin)};
  } else if (activity.Type == tasks::Activity::Kind::Wait) {
    slice.Origin = StackFrom(caller);
  }
  return slice;
}

}  // namespace

/// An observer stays for good, so this one stands between the threads and the recorders, which come and go.
class SliceRecorder::Hub final : public tasks::ActivityObserver {
 public:
  static Hub& Get() {
    static Hub* const hub = new Hub;
    return *hub;
  }

  void Add(SliceRecorder& recorder) {
    const std::lock_guard lock(Mutex);
    recorders.push_back(&recorder);
    recording = true;
  }

  void Remove(SliceRecorder& recorder) {
    // Events are handed out under this lock, so once Remove returns no thread still uses the
    // recorder, which may then be destroyed.
    const std::lock_guard lock(Mutex);
    std::erase(recorders, &recorder);
    recording = !recorders.empty();
  }

  void Began(const tasks::Activity& activity) override {
    // Read without the lock, so that threads pay next to nothing while no recorder exists.
    if (!recording) {
      return;
    }
    const Duration threadTime = os::ThreadTime();
    Slice slice = SliceOf(activity, __builtin_return_address(0));
    slice.ThreadTimeAtStart = threadTime;
    const std::lock_guard lock(Mutex);
    for (SliceRecorder* recorder : recorders) {
      if (slice.Thread != recorder->ignoredThread) {
        recorder->unfinished.insert_or_assign(&activity, slice);
      }
    }
  }

  void Ended(const tasks::Activity& activity, Instant end) override {
    if (!recording) {
      return;
    }
    const Duration threadTime = os::ThreadTime();
    const std::lock_guard lock(Mutex);
    for (SliceRecorder* recorder : recorders) {
      auto begun = recorder->unfinished.extract(&activity);
      // An activity that began before the recorder was added has no entry. Its slice is built now
      // and has no ThreadTimeAtStart.
      Slice slice = begun ? std::move(begun.mapped()) : SliceOf(activity, __builtin_return_address(0));
      slice.End = end;
      slice.ThreadTimeAtEnd = threadTime;
      recorder->Finish(std::move(slice));
    }
  }

  std::mutex Mutex;

 private:
  Hub() { tasks::Activity::Observe(*this); }

  std::atomic<bool> recording = false;
  std::vector<SliceRecorder*> recorders;
};

SliceRecorder::SliceRecorder() {
  Hub::Get().Add(*this);
}

SliceRecorder::~SliceRecorder() {
  Hub::Get().Remove(*this);
}

void SliceRecorder::IgnoreThisThread() {
  const std::lock_guard lock(Hub::Get().Mutex);
  ignoredThread = gettid();
}

SliceRecorder::Batch SliceRecorder::TakeFinished() {
  const std::lock_guard lock(Hub::Get().Mutex);
  return std::exchange(finished, {});
}

SliceRecorder::Batch SliceRecorder::TakeAll() {
  const std::lock_guard lock(Hub::Get().Mutex);
  // These keep End at Never and stay in the map, so a recorder that went on would deliver them a
  // second time when they end.
  for (const auto& [activity, slice] : unfinished) {
    Finish(slice);
  }
  return std::exchange(finished, {});
}

// The caller holds the hub's mutex, which must not be locked twice. The check of the thread
// catches slices that had begun before IgnoreThisThread was called.
void SliceRecorder::Finish(Slice slice) {
  if (slice.Thread == ignoredThread) {
    return;
  }
  if (finished.Slices.size() < MaxFinishedSlices) {
    finished.Slices.push_back(std::move(slice));
  } else {
    finished.Dropped++;
  }
}

}  // namespace lumeris::diagnostics
