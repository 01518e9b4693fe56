#include "base/tasks/source.h"

#include "base/tasks/signal.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

/// Learns of the next change to any of several sources.
class Source::Watcher {
 public:
  explicit Watcher(std::initializer_list<const Source*> sources) : sources(sources) {
    for (const Source* source : sources) {
      const std::lock_guard lock(source->mutex);
      source->watchers.push_back(this);
    }
  }

  ~Watcher() {
    for (const Source* source : sources) {
      const std::lock_guard lock(source->mutex);
      std::erase(source->watchers, this);
    }
  }

  Signal changed;

 private:
  std::initializer_list<const Source*> sources;
};

void Source::Changed() {
  changed.notify_all();
  for (Watcher* watcher : watchers) {
    watcher->changed.Set();
  }
}

Result<> Source::Await(const Context& ctx, std::unique_lock<std::mutex>& lock,
                       const std::function<bool()>& condition) const {
  return WaitUntil(ctx, lock, changed, condition);
}

Result<const Source*> WaitForAny(const Context& ctx, std::initializer_list<const Source*> sources) {
  while (true) {
    TRY(ctx.Check());
    Source::Watcher watcher(sources);
    for (const Source* source : sources) {
      const std::lock_guard lock(source->mutex);
      if (source->IsReady()) {
        return source;
      }
    }
    TRY(watcher.changed.Wait(ctx));
  }
}

}  // namespace lumeris::tasks
