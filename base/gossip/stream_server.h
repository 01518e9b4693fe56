#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

#include "base/context/context.h"
#include "base/net/conn.h"
#include "base/tasks/clock.h"

namespace lumeris::gossip {

/// Serves one stream that another member has opened.
class StreamHandler {
 public:
  virtual ~StreamHandler() = default;

  /// Reads with `ReadNow`, and returns its `ErrWouldBlock`. Success means that everything has been read; any other
  /// failure closes the connection. May wait for other things.
  virtual Result<> Continue(const Context& ctx, net::Conn& conn) = 0;

  /// Whether a message has begun. Between messages the other side may be silent for as long as it likes.
  virtual bool IsInMessage() const { return true; }

  /// Called after `Continue` has succeeded. It may answer, or hand the connection on.
  virtual void Finish(const Context& ctx, std::unique_ptr<net::Conn> conn) = 0;
};

/// Serves the streams that other members open, without a thread for the silent ones. A member that does not finish a
/// message within 10 seconds is cut off.
class StreamServer {
 public:
  static constexpr Duration Timeout = 10s;

  explicit StreamServer(tasks::Clock& clock) : clock(clock) {}
  /// Cuts everybody off, and waits until nobody is served any more.
  ~StreamServer();

  void Admit(std::unique_ptr<net::Conn> conn, std::unique_ptr<StreamHandler> handler);

 private:
  class Connection;
  class Presence;

  tasks::Clock& clock;
  const CancelScope scope = Context::Background().WithCancel();
  std::mutex mutex;
  std::condition_variable changed;
  std::set<Connection*> connections;
  size_t present = 0;
};

}  // namespace lumeris::gossip
