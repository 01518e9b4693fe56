#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/websocket/resting_connection.h"
#include "pkg/services/live/hub/channel.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/hub/protocol.h"

namespace lumeris::hub {

class Site;

/// A client's connection. When it rests, it is little more than its socket.
///
/// Requests are taken in the order in which they come, and those that the gatekeeper has to decide go on in tasks of
/// their own.
class Session final : public websocket::RestingConnection {
 public:
  Session(Site& site, http::Surrendered taken, const Context& ctx, std::string userID, Gatekeeper& gatekeeper);

  const hub::Client& Client() const { return client; }

  /// Greets the client, unless there are no clients any more.
  void Open(int64_t clients);

  /// Sends the client away. Only the first end counts.
  void End(const CloseReason& reason);

  /// Takes what was published for a subscription of this client.
  void Take(Subscription& subscription, const std::shared_ptr<const Delivery>& delivery);

 private:
  void OnMessage(websocket::Message message) override;
  bool IsBusy() const override;
  void OnPing() override;
  void OnEnd(const Error& reason) override;

  void HandleRequest(Request request);
  void Subscribe(Request request);
  void Unsubscribe(const Request& request);
  /// Runs the work in a task, unless the system has no thread for it, which the client is told.
  bool Begin(Request request, std::move_only_function<void(Request&)> work);

  void Decide(const std::shared_ptr<Subscription>& subscription, Request& request);
  Result<bool> Activate(Subscription& subscription, const live::SubscribeReply& reply, int64_t requestID);
  void Pass(Subscription& subscription, const Delivery& delivery);
  void Drop(const std::shared_ptr<Subscription>& subscription);
  void Announce(std::string_view event, const Subscription& subscription);
  /// Tells the other servers by how much the number of clients that are present has changed.
  void CountPresent(const Subscription& subscription, int64_t change);

  void Send(std::string_view frame, std::shared_ptr<const void> companion = nullptr);
  void Refuse(const Request& request, const Error& error);

  /// Ends all that the client has subscribed to or asked for. False when that was done before.
  bool Leave(const CloseReason& reason);
  std::shared_ptr<Session> Self() { return std::static_pointer_cast<Session>(shared_from_this()); }

  Site& site;
  Gatekeeper& gatekeeper;
  const CancelScope scope;
  const hub::Client client;
  const Instant expiry;

  std::atomic<int> running = 0;
  std::atomic<bool> isSlow = false;

  std::mutex mutex;
  bool isKnown = false;  ///< To the gatekeeper.
  bool hasLeft = false;
  std::map<std::string_view, std::shared_ptr<Subscription>> subscriptions;  ///< By their channels' names.
};

}  // namespace lumeris::hub
