/*
 * Subscribes to the activities of base/tasks and adds up their finished waits by the call stack on
 * which they ended. The observer files each wait in one ledger that threads share under a mutex.
 * ProfileBlocking copies the sums out and cuts the frames of the bookkeeping from the inner end of
 * every stack. Whichever of the two public functions is called first creates the ledger and so
 * begins the counting.
 */
#include "pkg/infra/diagnostics/block_profile.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/errors/stack.h"
#include "base/tasks/activity.h"

namespace lumeris::diagnostics {
namespace {

class WaitLedger final : public tasks::ActivityObserver {
 public:
  static WaitLedger& Get() {
    // Left undeleted on purpose of lifetime: threads may still end waits while the process exits.
    static WaitLedger* const ledger = new WaitLedger;
    return *ledger;
  }

  void Ended(const tasks::Activity& activity, Instant end) override {
    if (activity.Type != tasks::Activity::Kind::Wait) {
      return;
    }
    // Unwinding comes before the lock, so other threads do not queue behind it.
    CallStack stack = StackFrom(__builtin_return_address(0));
    const std::lock_guard lock(mutex);
    Waits& waits = byStack[std::move(stack)];
    waits.count++;
    waits.delay += end - activity.Start();
  }

  std::vector<Profile::Sample> Samples() const {
    const std::lock_guard lock(mutex);
    std::vector<Profile::Sample> samples;
    for (const auto& [stack, waits] : byStack) {
      // The order of the values must match `Quantities` in ProfileBlocking.
      samples.push_back({stack, {waits.count, waits.delay.count()}});
    }
    return samples;
  }

 private:
  struct Waits {
    int64_t count = 0;
    Duration delay{};
  };

  WaitLedger() { tasks::Activity::Observe(*this); }

  mutable std::mutex mutex;
  std::map<CallStack, Waits> byStack;
};

bool IsBookkeeping(uintptr_t address) {
  return errors::FramesAt(address).back().File.starts_with("base/tasks/activity.");
}

}  // namespace

void RecordBlocking() {
  WaitLedger::Get();
}

Profile ProfileBlocking() {
  std::vector<Profile::Sample> samples = WaitLedger::Get().Samples();
  for (Profile::Sample& sample : samples) {
    // Stops at the first foreign frame, so only the inner end is cut.
    sample.Stack.erase(sample.Stack.begin(), std::ranges::find_if_not(sample.Stack, IsBookkeeping));
  }
  return {.Quantities = {{"contentions", "count"}, {"delay", "nanoseconds"}},
          .Samples = std::move(samples),
          .Comments = {"Every finished wait for a queue, signal, task, timer, pool or socket.",
                       "Not included: plain mutexes, disk access, and idle threads and event loops."}};
}

}  // namespace lumeris::diagnostics
