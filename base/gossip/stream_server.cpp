/*
 * Serves admitted streams from shared event loops, with one watcher for each connection. When
 * input arrives, the watcher lets its handler read until nothing is left, and on success gives it
 * the connection to finish with. The server keeps a set of its connections to close them, and a
 * count to know when the last one has been destroyed, which its destructor waits for.
 */
#include "base/gossip/stream_server.h"

#include "base/net/errors.h"
#include "base/net/event_loops.h"
#include "base/tasks/wait.h"

namespace lumeris::gossip {

/// Counts a connection until all of it is destroyed.
class StreamServer::Presence {
 public:
  explicit Presence(StreamServer& streamServer) : streamServer(streamServer) {
    const std::lock_guard lock(streamServer.mutex);
    ++streamServer.present;
  }
  Presence(const Presence&) = delete;
  Presence& operator=(const Presence&) = delete;
  ~Presence() {
    const std::lock_guard lock(streamServer.mutex);
    --streamServer.present;
    streamServer.changed.notify_all();
  }

 private:
  StreamServer& streamServer;
};

class StreamServer::Connection final : public net::Watcher {
 public:
  Connection(StreamServer& streamServer, std::unique_ptr<net::Conn> conn, std::unique_ptr<StreamHandler> handler)
      : presence(streamServer), streamServer(streamServer), conn(std::move(conn)), handler(std::move(handler)) {
    // The clock starts at admission, and `isTimed` starts as true to match, so a peer that never
    // says anything is cut off too.
    timeout.Set(Timeout);
    const std::lock_guard lock(streamServer.mutex);
    streamServer.connections.insert(this);
  }

  ~Connection() override {
    timeout.Stop();
    const std::lock_guard lock(streamServer.mutex);
    streamServer.connections.erase(this);
  }

  /// From any thread.
  void CutOff() {
    const std::lock_guard lock(mutex);
    if (conn) {
      conn->Close();
      Wake();
    }
  }

 private:
  void Advance() override {
    const Result<> outcome = handler->Continue(streamServer.scope, *conn);
    if (outcome.Is(net::ErrWouldBlock)) {
      const bool isInMessage = handler->IsInMessage();
      // Set only when a message begins: one that is first seen at 3 s has until 13 s, however
      // steadily its bytes trickle in.
      if (isInMessage && !isTimed) {
        timeout.Set(Timeout);
      } else if (!isInMessage) {
        timeout.Stop();
      }
      isTimed = isInMessage;
      return;
    }
    // Stops first, because `Finish` may hand the connection on to somebody else.
    StopWatching();
    if (outcome) {
      handler->Finish(streamServer.scope, Release());
    }
  }

  std::unique_ptr<net::Conn> Release() {
    const std::lock_guard lock(mutex);
    return std::move(conn);
  }

  // Declared first, as members are destroyed in reverse order.
  const Presence presence;  // Destroyed last.
  StreamServer& streamServer;
  std::mutex mutex;
  std::unique_ptr<net::Conn> conn;
  const std::unique_ptr<StreamHandler> handler;
  bool isTimed = true;
  tasks::Timer timeout{streamServer.clock, [this] { CutOff(); }};
};

StreamServer::~StreamServer() {
  // Cancelled before the wait, so that handlers waiting on this context can give up.
  scope.Cancel();
  std::unique_lock lock(mutex);
  for (Connection* connection : connections) {
    connection->CutOff();
  }
  tasks::WaitUntil({}, lock, changed, [this] { return present == 0; }).Ignore();  // Nothing ends this wait early.
}

void StreamServer::Admit(std::unique_ptr<net::Conn> conn, std::unique_ptr<StreamHandler> handler) {
  const int descriptor = conn->Descriptor();
  const auto connection = std::make_shared<Connection>(*this, std::move(conn), std::move(handler));
  const Result<net::EventLoops*> loops = net::EventLoops::ForClients();
  if (loops && (*loops)->Add(descriptor, connection)) {
    connection->Wake();  // TLS may hold input that no socket announces.
  }
}

}  // namespace lumeris::gossip
