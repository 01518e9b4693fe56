#pragma once

#include <condition_variable>
#include <initializer_list>
#include <mutex>
#include <vector>

#include "base/context/context.h"

namespace lumeris::tasks {

class Source;

/// Waits until one of the sources has something to take, and returns which; the first named wins a tie. Fails when
/// the context ends first. Nothing is taken: where a source has other consumers, take without waiting and try again.
///
///   const Source* ready = TRY(tasks::WaitForAny(ctx, {&jobs, &ticker}));
Result<const Source*> WaitForAny(const Context& ctx, std::initializer_list<const Source*> sources);

/// What signals, tickers and queues have in common: tasks wait for them, singly or for the first of several.
class Source {
 public:
  Source() = default;
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  /// While it lives, calls `callback` whenever the source has got something to take. That happens under the source's
  /// lock, so the callback must be quick and ask nothing of the source.
  class Watcher {
   public:
    Watcher(const Source& source, std::function<void()> callback);
    Watcher(const Watcher&) = delete;
    Watcher& operator=(const Watcher&) = delete;
    ~Watcher();

   private:
    friend class Source;

    const Source& source;
    const std::function<void()> callback;
  };

 protected:
  ~Source() = default;

  /// Whether taking from it would not wait. Called with `mutex` held.
  virtual bool IsReady() const = 0;

  /// Wakes everybody who waits, because there may be something to take. Called with `mutex` held.
  void Changed();

  /// Wakes those who wait for room. Called with `mutex` held.
  void MadeRoom() { changed.notify_all(); }

  /// Waits with `lock` on `mutex` until `condition` holds or the context ends.
  Result<> Await(const Context& ctx, std::unique_lock<std::mutex>& lock, const std::function<bool()>& condition) const;

  mutable std::mutex mutex;

 private:
  friend Result<const Source*> WaitForAny(const Context&, std::initializer_list<const Source*>);
  friend class Sleeper;

  bool IsReadyNow() const;

  mutable std::condition_variable changed;
  mutable std::vector<Watcher*> watchers;
};

}  // namespace lumeris::tasks
