#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/tasks/mutex.h"
#include "base/tasks/signal.h"

namespace lumeris::hub {

class Channel;
class Session;
struct Subscription;

/// A frame on its way to the subscribers of a channel, who share it.
struct Delivery {
  std::string Frame;
  uint64_t Revision = 0;
  /// Which client has come or gone. Only those hear of that who asked for it, and not he himself.
  std::string Subject;
  size_t Schema = 0;         ///< The `SchemaMark` of a message with a schema.
  std::string ShorterFrame;  ///< For those who have that schema.
};

/// Tells schemas apart.
inline size_t SchemaMark(std::string_view schema) {
  return schema.empty() ? 0 : std::hash<std::string_view>()(schema);
}

/// A client's place on a channel, from the moment on which he asks for it. While the gatekeeper decides, it holds back
/// what is published.
struct Subscription {
  Subscription(std::shared_ptr<Session> client, std::shared_ptr<hub::Channel> channel)
      : Client(std::move(client)), Channel(std::move(channel)) {}

  enum class Phase : uint8_t { Asking, Active, Over };

  const std::shared_ptr<Session> Client;
  const std::shared_ptr<hub::Channel> Channel;

  // The client changes these under his lock, but `Schema`, once he is subscribed, with each delivery.
  std::atomic<Phase> State = Phase::Asking;
  std::atomic<bool> Presence = false;
  bool JoinLeave = false;
  bool IsAnnounced = false;
  std::vector<std::shared_ptr<const Delivery>> Held;
  size_t HeldSize = 0;  ///< Also counts what was too much to hold.
  size_t Schema = 0;    ///< Of the last message that had one.

  size_t Place = 0;  ///< Among the channel's members. Changes under the channel's lock.
};

/// The subscribers of one channel on this server.
class Channel {
 public:
  explicit Channel(std::string name, std::shared_ptr<const tasks::Signal> complete)
      : name(std::move(name)), complete(std::move(complete)) {}

  const std::string& Name() const { return name; }

  /// Set when nothing that other servers publish from then on is missed here. Null without other servers.
  const tasks::Signal* Complete() const { return complete.get(); }

  void Add(std::shared_ptr<Subscription> subscription);
  /// Returns how many are left.
  size_t Remove(const Subscription& subscription);

  size_t Size() const;
  /// How many are present.
  int64_t Present() const;

  /// Sends it to everybody, in the same order for all, and returns how many that are. Returns when it is on its way to
  /// the last.
  size_t Deliver(const std::shared_ptr<const Delivery>& delivery);

 private:
  using Members = std::vector<std::shared_ptr<Subscription>>;

  const std::string name;
  const std::shared_ptr<const tasks::Signal> complete;

  mutable std::mutex mutex;
  Members members;

  tasks::Mutex delivering;
};

}  // namespace lumeris::hub
