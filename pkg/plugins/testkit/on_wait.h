#pragma once

#include <functional>

#include "base/tasks/wait.h"

namespace lumeris::plugins::testkit {

/// Runs an action whenever the calling thread is about to wait: the way to act on a query that certainly waits.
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

}  // namespace lumeris::plugins::testkit
