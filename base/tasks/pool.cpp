#include "base/tasks/pool.h"

#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/errors/guard.h"
#include "base/tasks/thread.h"

namespace lumeris::tasks {
namespace {

using Job = std::move_only_function<void()>;

constexpr Duration IdleLifetime = 10s;

class Pool {
 public:
  void Submit(Job job) {
    std::unique_lock lock(mutex);
    if (idle.empty()) {
      lock.unlock();
      StartThread("task", [this, first = std::make_shared<Job>(std::move(job))] { Work(std::move(*first)); }).detach();
      return;
    }
    // The thread that worked last is the warmest, and the others get their chance to end.
    IdleThread& thread = *idle.back();
    idle.pop_back();
    thread.job = std::move(job);
    thread.wake.notify_one();
  }

 private:
  struct IdleThread {
    std::condition_variable wake;
    Job job;
  };

  void Work(Job job) {
    while (job) {
      LogIfCaught("Task failed hard", errors::Guard(job));
      job = nullptr;
      job = AwaitJob();
    }
  }

  Job AwaitJob() {
    IdleThread self;
    std::unique_lock lock(mutex);
    idle.push_back(&self);
    if (!self.wake.wait_for(lock, IdleLifetime, [&] { return self.job != nullptr; })) {
      std::erase(idle, &self);
    }
    return std::move(self.job);
  }

  std::mutex mutex;
  std::vector<IdleThread*> idle;
};

}  // namespace

void Submit(Job job) {
  // Never destroyed: idle threads may outlive main.
  static Pool* const pool = new Pool;
  pool->Submit(std::move(job));
}

}  // namespace lumeris::tasks
