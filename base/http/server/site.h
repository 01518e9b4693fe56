#pragma once

#include <condition_variable>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "base/http/server.h"
#include "base/logging/logger.h"
#include "base/net/event_loops.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"

/// The inside of `http::Server`.
namespace lumeris::http::server {

class Connection;

/// A context that ends when the server of the request is closed.
inline constexpr ContextKey<Context> OpenServerKey;

/// What the connections of one server share. It outlives them all. Safe to use from any thread.
class Site {
 public:
  Site(http::Handler handler, ServerOptions options, std::optional<net::TLSContext> tls,
       std::unique_ptr<net::EventLoops> loops);

  const http::Handler& Handler() const { return handler; }
  const ServerOptions& Options() const { return options; }
  const logging::Logger& Log() const { return options.Log != nullptr ? *options.Log : logging::Default(); }

  /// When a client that has done nothing since `start` has stalled; perhaps `Never`.
  Instant StallDeadline(Instant start = tasks::Clock::System().Monotonic()) const {
    return options.StallTimeout > 0s ? tasks::SaturatingAdd(start, options.StallTimeout) : Never;
  }

  /// Runs the job on a thread of its own; the site's destructor joins it. False when the system has no thread.
  bool StartTask(std::move_only_function<void()> job);

  /// For the connections that handlers take over.
  net::EventLoops& Loops() { return *loops; }

  /// Sets a new connection going, or drops it when the server is stopping.
  Result<> Admit(std::unique_ptr<net::Conn> conn);
  /// A stop shall not wait for this connection any more.
  void ExcludeFromShutdown(const Connection& connection);
  /// The connection has gone.
  void Forget(const Connection& connection);

  /// The parent of all requests' contexts. Under `OpenServerKey` it holds one that ends when the server is closed.
  const Context& Root() const { return root; }
  void EndDetachedWork() { open.Cancel(); }

  /// Ends when the server begins to stop.
  const Context& Accepting() const { return accepting; }
  bool IsStopping() const { return accepting.IsDone(); }
  /// Returns the connections that there are. No more will come.
  std::vector<std::shared_ptr<Connection>> BeginToStop();
  /// Waits until every connection has gone or is excused.
  Result<> AwaitConnections(const Context& ctx);

 private:
  struct Entry {
    std::weak_ptr<Connection> connection;
    bool awaited = true;
  };

  void StopAwaiting(Entry& entry);

  const http::Handler handler;
  const ServerOptions options;
  const std::optional<net::TLSContext> tls;
  const CancelScope open = Context::Background().WithCancel();
  const Context root = Context::Background().With(OpenServerKey, open);
  const CancelScope accepting = Context::Background().WithCancel();

  std::mutex mutex;
  std::condition_variable noneAwaited;
  std::unordered_map<const Connection*, Entry> connections;
  size_t awaited = 0;

  // Last, because their destructors wait for threads that use all of the above.
  std::unique_ptr<net::EventLoops> loops;
  tasks::Group jobs{Context::Background(), tasks::Group::OnFailure::KeepGoing};
};

}  // namespace lumeris::http::server
