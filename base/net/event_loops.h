#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::net {

class EventLoop;
class Watchdog;

/// Something that lives on a connection and costs no thread while that is silent. `EventLoops::Add` sets it going.
class Watcher {
 public:
  virtual ~Watcher() = default;

  /// Has `Advance` called soon, input or not. From any thread; never waits. Does nothing once the loops have ended.
  void Wake();

 protected:
  /// Called when input has arrived or ended, and after `Wake`; never twice at a time, and again
  /// when one of those happened meanwhile. Input that it leaves unread is not announced a second time. It is plain
  /// blocking code and may take as long as it likes. If it throws, that is logged and the watching stops.
  virtual void Advance() = 0;

  /// The peer has left or finished sending. Called at once, also while `Advance` runs on another thread.
  virtual void OnPeerClosed() {}

  /// From within `Advance`: whether it shall also be called when a socket that was full is writable again.
  void WatchForWritable(bool wanted);

  /// From within `Advance`, and before the descriptor is closed: the loop lets go of this watcher.
  void StopWatching();

 private:
  friend class EventLoop;
  void Notify();

  std::shared_ptr<EventLoop> home;  // Keeps what `loop` points to.
  std::atomic<EventLoop*> loop = nullptr;
  uint64_t token = 0;
  int descriptor = -1;
  bool watchesForWritable = false;
  std::atomic<uint32_t> notices = 0;
  std::atomic<bool> stopped = false;
};

/// A few event loops that share the watchers between them.
///
/// One thread at a time leads each loop: it waits for input and runs the watchers itself, so quick work costs no
/// change of thread. When a watcher is about to wait (`tasks::AboutToWait`), or has been computing for a millisecond,
/// the loop goes to the next thread that is free: one of the pool, or the old leader if it has finished by then.
class EventLoops {
 public:
  /// With `count` 0, a loop for every second core.
  static Result<std::unique_ptr<EventLoops>> Start(unsigned count = 0);
  /// Waits for the watchers that are running and lets go of all.
  ~EventLoops();

  /// One loop for the outgoing connections of the whole process. It starts at the first call and never ends.
  static Result<EventLoops*> ForClients();

  /// Keeps the watcher until it stops watching. From any thread.
  Result<> Add(int descriptor, const std::shared_ptr<Watcher>& watcher);

 private:
  EventLoops();

  std::unique_ptr<Watchdog> watchdog;
  std::vector<std::shared_ptr<EventLoop>> loops;
  std::atomic<size_t> added = 0;
};

}  // namespace lumeris::net
