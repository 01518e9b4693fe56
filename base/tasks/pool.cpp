#include "base/tasks/pool.h"

#include <semaphore.h>

#include <cerrno>
#include <ctime>
#include <mutex>
#include <vector>

#include "base/errors/guard.h"
#include "base/tasks/thread.h"

namespace lumeris::tasks {
namespace {

using Job = std::move_only_function<void()>;

constexpr Duration IdleLifetime = 10s;

/// A thread that waits for its next job. It sleeps on a semaphore of its own: with a condition variable, whoever wakes
/// it would have it run into the pool's mutex, and every wake-up would cost a second system call.
class IdleThread {
 public:
  IdleThread() { sem_init(&given, 0, 0); }
  IdleThread(const IdleThread&) = delete;
  IdleThread& operator=(const IdleThread&) = delete;
  ~IdleThread() { sem_destroy(&given); }

  void Give(Job next) {
    job = std::move(next);
    sem_post(&given);
  }

  /// Returns whether a job has come in that time.
  bool Wait(Duration longest) {
    // By the wall clock, the only one that the thread sanitizer understands here.
    timespec end{};
    clock_gettime(CLOCK_REALTIME, &end);
    end.tv_sec += longest / 1s;
    while (sem_timedwait(&given, &end) != 0) {
      if (errno != EINTR) {
        return false;
      }
    }
    return true;
  }

  Job Take() { return std::move(job); }

 private:
  sem_t given;
  Job job;
};

class Pool {
 public:
  void Submit(Job job) {
    if (IdleThread* thread = TakeIdle()) {
      thread->Give(std::move(job));
    } else {
      StartThread("task", [this, first = std::make_shared<Job>(std::move(job))] { Work(std::move(*first)); }).detach();
    }
  }

 private:
  /// The thread that worked last is the warmest, and the others get their chance to end.
  IdleThread* TakeIdle() {
    const std::lock_guard lock(mutex);
    if (idle.empty()) {
      return nullptr;
    }
    IdleThread* last = idle.back();
    idle.pop_back();
    return last;
  }

  void Work(Job job) {
    while (job) {
      LogIfCaught("Task failed hard", errors::Guard(job));
      job = nullptr;
      job = AwaitJob();
    }
  }

  Job AwaitJob() {
    IdleThread self;
    {
      const std::lock_guard lock(mutex);
      idle.push_back(&self);
    }
    while (!self.Wait(IdleLifetime)) {
      const std::lock_guard lock(mutex);
      if (std::erase(idle, &self) > 0) {
        return nullptr;
      }
      // Somebody has just taken it to give it a job.
    }
    return self.Take();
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
