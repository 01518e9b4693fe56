/*
 * Carries on conversations over admitted connections from shared event loops. Each wake-up
 * continues a conversation until it would block, fails or succeeds; after success the connection
 * is handed to its `Finish`. A timer cuts off a peer that takes too long over a message.
 * Destroying the reception cancels its scope, closes what is left and waits until the last
 * connection is gone.
 */
#include "base/gossip/reception.h"

#include "base/net/errors.h"
#include "base/net/event_loops.h"
#include "base/tasks/wait.h"

namespace lumeris::gossip {

/// Counts a connection until all of it is destroyed.
class Reception::Presence {
 public:
  explicit Presence(Reception& reception) : reception(reception) {
    const std::lock_guard lock(reception.mutex);
    ++reception.present;
  }
  Presence(const Presence&) = delete;
  Presence& operator=(const Presence&) = delete;
  ~Presence() {
    const std::lock_guard lock(reception.mutex);
    --reception.present;
    // Notified under the lock, since `~Reception` may destroy `changed` as soon as it can see a
    // count of zero.
    reception.changed.notify_all();
  }

 private:
  Reception& reception;
};

class Reception::Connection final : public net::Watcher {
 public:
  Connection(Reception& reception, std::unique_ptr<net::Conn> conn, std::unique_ptr<Conversation> conversation)
      : presence(reception), reception(reception), conn(std::move(conn)), conversation(std::move(conversation)) {
    timeout.Set(Timeout);
    const std::lock_guard lock(reception.mutex);
    reception.connections.insert(this);
  }

  ~Connection() override {
    timeout.Stop();
    const std::lock_guard lock(reception.mutex);
    reception.connections.erase(this);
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
    const Result<> outcome = conversation->Continue(reception.scope, *conn);
    if (outcome.Is(net::ErrWouldBlock)) {
      const bool isInMessage = conversation->IsInMessage();
      if (isInMessage && !isTimed) {
        timeout.Set(Timeout);
      } else if (!isInMessage) {
        timeout.Stop();
      }
      isTimed = isInMessage;
      return;
    }
    StopWatching();
    // After a failure `conn` stays here and is destroyed together with this object.
    if (outcome) {
      conversation->Finish(reception.scope, Release());
    }
  }

  std::unique_ptr<net::Conn> Release() {
    const std::lock_guard lock(mutex);
    return std::move(conn);
  }

  const Presence presence;  // Destroyed last.
  Reception& reception;
  std::mutex mutex;
  std::unique_ptr<net::Conn> conn;
  const std::unique_ptr<Conversation> conversation;
  bool isTimed = true;
  tasks::Timer timeout{reception.clock, [this] { CutOff(); }};
};

Reception::~Reception() {
  scope.Cancel();
  std::unique_lock lock(mutex);
  for (Connection* connection : connections) {
    // Takes a connection's mutex while holding the reception's, so nobody may lock them in the
    // opposite order.
    connection->CutOff();
  }
  tasks::WaitUntil({}, lock, changed, [this] { return present == 0; }).Ignore();  // Nothing ends this wait early.
}

void Reception::Admit(std::unique_ptr<net::Conn> conn, std::unique_ptr<Conversation> conversation) {
  // Read first, because `conn` is moved away in the next statement.
  const int descriptor = conn->Descriptor();
  const auto connection = std::make_shared<Connection>(*this, std::move(conn), std::move(conversation));
  const Result<net::EventLoops*> loops = net::EventLoops::ForClients();
  if (loops && (*loops)->Add(descriptor, connection)) {
    connection->Wake();  // TLS may hold input that no socket announces.
  }
}

}  // namespace lumeris::gossip
