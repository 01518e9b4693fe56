/*
 * Implements contexts as a pair of shared pointers: one to the state of a cancellation, one to a
 * chain of values. A scope owns a new cancellation, subscribes to its parent's end and sets a
 * timer if its own deadline comes first. Parent, timer and `Cancel` all go through `End`, where
 * the first one wins and the stop source then runs the callbacks, among them those of derived
 * scopes.
 */
#include "base/context/context.h"

#include <atomic>
#include <mutex>
#include <stop_token>

#include "base/tasks/clock.h"

namespace lumeris {

class Cancellation : public std::enable_shared_from_this<Cancellation> {
 public:
  explicit Cancellation(Instant deadline) : deadline(deadline) {}

  void End(const errors::Named& how, std::optional<Error> why) {
    // Whoever learns of the end may destroy the scope, while the callbacks have yet to run.
    const auto keptAlive = shared_from_this();
    {
      const std::lock_guard lock(mutex);
      if (ended.load(std::memory_order_relaxed) != nullptr) {
        return;
      }
      reason = std::move(why);
      // Stored after the reason: the release pairs with the acquire in `IsDone`, so whoever sees
      // the end can read the reason without the lock.
      ended.store(&how, std::memory_order_release);
    }
    // Runs the callbacks on this thread, outside the mutex, so that one which calls `End` again
    // returns early instead of deadlocking.
    source.request_stop();
  }

  const Instant deadline;
  std::stop_source source;
  std::atomic<const errors::Named*> ended = nullptr;
  std::optional<Error> reason;  // Readable once `ended` is set.

 private:
  std::mutex mutex;
};

// A stop callback cannot be moved, so it lives on the heap and the subscription moves the pointer.
struct Subscription::Registration {
  std::stop_callback<std::function<void()>> callback;
};

Subscription::Subscription() = default;
Subscription::Subscription(Subscription&&) noexcept = default;
Subscription& Subscription::operator=(Subscription&&) noexcept = default;
Subscription::~Subscription() = default;

bool Context::IsDone() const {
  return cancellation && cancellation->ended.load(std::memory_order_acquire) != nullptr;
}

Result<> Context::Check() const {
  if (IsDone()) {
    return *cancellation->ended.load();
  }
  return {};
}

Result<> Context::Reason() const {
  if (!IsDone()) {
    return {};
  }
  return cancellation->reason ? *cancellation->reason : Check();
}

Instant Context::Deadline() const {
  return cancellation ? cancellation->deadline : Never;
}

Subscription Context::OnDone(std::function<void()> callback) const {
  Subscription subscription;
  if (cancellation) {
    subscription.registration.reset(new Subscription::Registration{
        std::stop_callback<std::function<void()>>(cancellation->source.get_token(), std::move(callback))});
  }
  return subscription;
}

CancelScope Context::WithCancel() const {
  return CancelScope(*this, Never);
}

CancelScope Context::WithTimeout(Duration timeout) const {
  return CancelScope(*this, tasks::DeadlineAfter(timeout));
}

CancelScope Context::WithDeadline(Instant deadline) const {
  return CancelScope(*this, deadline);
}

Context Context::Detached() const {
  Context detached;
  detached.values = values;
  return detached;
}

// Walks from the newest entry outwards, so an inner value hides an outer one under the same key.
const Context::Entry* Context::Find(const void* key) const {
  const Entry* entry = values.get();
  while (entry != nullptr && entry->key != key) {
    entry = entry->outer.get();
  }
  return entry;
}

struct CancelScope::Alarm {
  tasks::Timer timer;
};

CancelScope::CancelScope(const Context& parent, Instant deadline)
    : own(std::make_shared<Cancellation>(std::min(deadline, parent.Deadline()))) {
  values = parent.values;
  cancellation = own;

  // Both callbacks are withdrawn before this scope lets go of `child`, and `from` is alive while it is ending.
  Cancellation* child = own.get();
  const Cancellation* from = parent.cancellation.get();
  // If the parent has already ended, this runs at once and the scope starts out ended, with the
  // parent's error and reason.
  toParent = parent.OnDone([child, from] { child->End(*from->ended.load(), from->reason); });

  // The parent ends no later than this scope would, so no timer is needed. `WithCancel` passes
  // `Never` and always returns here.
  if (deadline >= parent.Deadline()) {
    return;
  }
  tasks::Clock& clock = tasks::Clock::System();
  if (deadline <= clock.Monotonic()) {
    child->End(ErrDeadlineExceeded, std::nullopt);
    return;
  }
  alarm.reset(new Alarm{tasks::Timer(clock, [child] { child->End(ErrDeadlineExceeded, std::nullopt); })});
  alarm->timer.SetAt(deadline);
}

CancelScope::CancelScope() = default;
CancelScope::CancelScope(CancelScope&&) noexcept = default;

CancelScope& CancelScope::operator=(CancelScope&& other) noexcept {
  if (this != &other) {
    // Ends the old context first, since copies of it may still be in use. The timer and the
    // subscription are replaced before `own`, because their callbacks hold a plain pointer to it.
    Cancel();
    alarm = std::move(other.alarm);
    toParent = std::move(other.toParent);
    own = std::move(other.own);
    Context::operator=(std::move(other));
  }
  return *this;
}

CancelScope::~CancelScope() {
  Cancel();
}

void CancelScope::Cancel() const {
  // Null in a scope that is empty or was moved from, so destroying one ends nothing.
  if (own) {
    own->End(ErrCanceled, std::nullopt);
  }
}

void CancelScope::Cancel(Error reason) const {
  if (own) {
    own->End(ErrCanceled, std::move(reason));
  }
}

}  // namespace lumeris
