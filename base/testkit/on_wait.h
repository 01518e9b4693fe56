#pragma once

#include <functional>

#include "base/tasks/wait.h"

namespace lumeris::testkit {

/// Runs an action whenever the calling thread is about to wait, so that a test acts while a call certainly waits.
class OnWait final : public tasks::WaitObserver {
 public:
  explicit OnWait(std::function<void()> action) : action(std::move(action)), before(tasks::ObserveWaits(this)) {}
  OnWait(const OnWait&) = delete;
  OnWait& operator=(const OnWait&) = delete;
  ~OnWait() { tasks::ObserveWaits(before); }

  void AboutToWait() override { action(); }

 private:
  const std::function<void()> action;
  tasks::WaitObserver* const before;
};

}  // namespace lumeris::testkit
