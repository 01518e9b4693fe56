/*
 * Tells two kinds of listeners about a change, both under the source's mutex: blocked tasks
 * through the condition variable, watchers through their callbacks. `WaitForAny` uses the second
 * kind to turn changes of several sources into one local signal.
 */
#include "base/tasks/source.h"

#include <forward_list>

#include "base/tasks/signal.h"
#include "base/tasks/wait.h"

namespace lumeris::tasks {

Source::Watcher::Watcher(const Source& source, std::function<void()> callback)
    : source(source), callback(std::move(callback)) {
  const std::lock_guard lock(source.mutex);
  source.watchers.push_back(this);
}

Source::Watcher::~Watcher() {
  // A `Changed` in progress holds this lock, so no callback is running or can begin once the
  // destructor has returned.
  const std::lock_guard lock(source.mutex);
  std::erase(source.watchers, this);
}

void Source::Changed() {
  changed.notify_all();
  for (const Watcher* watcher : watchers) {
    watcher->callback();
  }
}

bool Source::IsReadyNow() const {
  const std::lock_guard lock(mutex);
  return IsReady();
}

Result<> Source::Await(const Context& ctx, std::unique_lock<std::mutex>& lock,
                       const std::function<bool()>& condition) const {
  return WaitUntil(ctx, lock, changed, condition);
}

Result<const Source*> WaitForAny(const Context& ctx, std::initializer_list<const Source*> sources) {
  while (true) {
    TRY(ctx.Check());
    Signal changed;
    std::forward_list<Source::Watcher> watchers;
    for (const Source* source : sources) {
      // Watching before asking leaves no gap in which a source could become ready unnoticed.
      // `changed` is declared before the watchers, so it outlives their callbacks.
      watchers.emplace_front(*source, [&] { changed.Set(); });
      if (source->IsReadyNow()) {
        return source;
      }
    }
    // A change is only a hint, as another consumer may have been quicker, so the loop asks all the
    // sources again in their order.
    TRY(changed.Wait(ctx));
  }
}

}  // namespace lumeris::tasks
