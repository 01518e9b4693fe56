#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "base/redis/client.h"
#include "base/tasks/signal.h"
#include "base/tasks/sleeper.h"

namespace lumeris::redis {

/// Hears what is published on channels of one Redis server. It has a connection of its own, which rests on an event
/// loop. When that breaks, or the server falls silent, it connects and subscribes anew by itself; what is published
/// meanwhile is lost. Safe to use from any thread.
class Subscriber {
 public:
  /// Gets the messages one after the other, in the order of publishing.
  using Handler = std::function<void(std::string_view channel, std::string_view data)>;
  /// Is told when the server refuses a subscription, before those who wait for its confirmation.
  using RefusalHandler = std::function<void(std::string_view channel, const Error& reason)>;

  Subscriber(const Options& options, tasks::Clock& clock, Handler handler, RefusalHandler refusalHandler);
  ~Subscriber() { Close(); }

  /// Connects for the first time, once. After a failure it doesn't try again.
  Result<> Connect(const Context& ctx);

  /// Hears nothing more. Waits for running handlers.
  void Close();

  // `Subscribe` and `Unsubscribe` never wait.

  /// The signal is set when the server has confirmed, so that nothing is missed from then on, or has refused, or when
  /// there is no connection.
  std::shared_ptr<const tasks::Signal> Subscribe(const std::string& channel);
  void Unsubscribe(const std::string& channel);

 private:
  class WatchedConnection;

  struct Unanswered {
    std::shared_ptr<tasks::Signal> Answered;
    std::string Channel;  ///< To which the command subscribes, if any.
  };

  Result<> Reconnect(const Context& ctx);
  void PingOrReconnect(const Context& ctx);
  void HandleReply(Reply reply);
  void HandleDisconnect(const WatchedConnection& broken);

  // `Send` and `HangUp` are called with the mutex held.
  std::shared_ptr<tasks::Signal> Send(std::initializer_list<std::string_view> command, std::string channel = {});
  std::shared_ptr<WatchedConnection> HangUp();

  const Options options;
  tasks::Clock& clock;
  const Handler handler;
  const RefusalHandler refusalHandler;

  std::mutex mutex;
  std::set<std::string, std::less<>> channels;
  std::shared_ptr<WatchedConnection> connection;
  std::deque<Unanswered> unanswered;  ///< One for each command without a reply, the oldest first.
  Instant lastHeard{};

  tasks::Sleeper pinging;
};

}  // namespace lumeris::redis
