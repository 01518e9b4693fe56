#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/live/publisher.h"

namespace lumeris::http {
struct Request;
class ResponseWriter;
}  // namespace lumeris::http

namespace lumeris::live {
struct SubscribeReply;
}

namespace lumeris::logging {
class Logger;
}

namespace lumeris::prom {
class Registry;
}

namespace lumeris::tasks {
class Clock;
}

/// The messaging hub: it holds the browsers' WebSocket connections and carries messages between them and the server.
/// docs/live.md describes its protocol. What a channel means, and who may do what, is decided by a `Gatekeeper`.
///
/// Here a channel is called by its full name, "1/stream/s/cpu", which begins with its organisation.
namespace lumeris::hub {

class Site;

/// The payload of an error that a client may see. Of any other he learns only that it is `InternalError`.
struct ClientError {
  int Code = 0;
  std::string Message;
  bool Temporary = false;

  std::string Text() const;
};

ClientError InternalError();

/// The connection is closed with this, after the client was told. Codes from 3000 to 4999.
struct CloseReason {
  uint16_t Code = 0;
  std::string Reason;
  bool Reconnect = false;
};

/// Somebody who is connected to this server.
struct Client {
  std::string ID;      ///< Unlike that of any other client, on all servers.
  std::string UserID;  ///< Several clients may have the same.
  /// Holds what the client came with, and ends when he leaves.
  lumeris::Context Context;
  Instant Since;
};

/// What a client gets for a method call.
struct MethodAnswer {
  std::string Data;  ///< JSON.
  /// The answer's share of the memory for large answers. Kept until the client has taken the answer, or has left.
  std::shared_ptr<const void> Share;
};

/// Decides about what clients want. Called from many tasks at once, at most 12 for one client. It outlives the node's
/// clients.
class Gatekeeper {
 public:
  virtual ~Gatekeeper() = default;

  /// `clients` is how many this server has with the new one. A returned `CloseReason` sends him away, and then nothing
  /// else is asked about him.
  virtual std::optional<CloseReason> OnConnect(const Client& client, int64_t clients) = 0;
  virtual void OnDisconnect(const Client& client, const CloseReason& reason) = 0;

  // `data` is JSON; empty when the client sent none.

  virtual Result<live::SubscribeReply> OnSubscribe(const Client& client, std::string_view channel,
                                                   std::string data) = 0;
  /// Also publishes the data, if it is to be published.
  virtual Result<> OnPublish(const Client& client, std::string_view channel, std::string data) = 0;
  virtual Result<MethodAnswer> OnMethodCall(const Client& client, std::string_view method, std::string data) = 0;
};

struct Message {
  std::string_view Data;  ///< JSON, or any text, which arrives as a JSON string.
  /// Grows with each message of a publisher who lets new subscribers begin with a state of his (`SubscribeReply`).
  uint64_t Revision = 0;
  /// A JSON object. Its members come before those of `Data`, an object too, for subscribers who haven't got them yet.
  std::string_view Schema;
};

/// What a server says when another asks all of them.
struct SurveyAnswer {
  uint32_t Code = 0;  ///< 0 is success.
  std::string Data;
};
using SurveyHandler = std::function<SurveyAnswer(std::string_view operation, std::string_view data)>;

struct Statistics {
  int64_t Clients = 0;
  int64_t Users = 0;
  int64_t Channels = 0;  ///< With subscribers on this server.
  int64_t Nodes = 0;     ///< The servers that make up the hub.
};

/// The hub of this server. Alone it needs nobody; with others it shares messages and presence through a Redis, and
/// what needs that fails while it can't be reached. Safe to use from any thread.
class Node final : public live::Publisher, public live::LocalPublisher {
 public:
  struct Options {
    tasks::Clock& Clock;
    const logging::Logger& Log;
    prom::Registry& Metrics;
  };

  explicit Node(Options options);
  /// Waits for the tasks of its clients.
  ~Node() override;

  /// Joins the servers that share that Redis. Once, before anything else.
  Result<> Join(const std::string& redisAddress);
  /// From now on the others count on this server and ask it. Once after `Join`, before there are clients. The handler
  /// is called from any thread until the end of `Shutdown`.
  Result<> AnswerSurveys(SurveyHandler handler);
  /// Asks all servers, this one included, and fails when one doesn't answer before the context ends. Only after `Join`.
  Result<std::vector<SurveyAnswer>> Survey(const Context& ctx, std::string_view operation, std::string_view data);

  /// Answers a WebSocket handshake and keeps the connection, which costs no thread. `ctx` is for the client and must
  /// hold little. The HTTP server must end before the node.
  void Serve(http::ResponseWriter& writer, const http::Request& request, const Context& ctx, std::string userID,
             Gatekeeper& gatekeeper);

  /// Sends everybody away, and lets nobody in any more. Waits for what gatekeepers are still deciding, under contexts
  /// that have ended.
  void Shutdown();

  Result<> Publish(int64_t orgID, std::string_view channel, std::string_view data) override;
  Result<> Publish(int64_t orgID, std::string_view channel, const Message& message);
  Result<> PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) override;
  Result<> PublishLocal(int64_t orgID, std::string_view channel, const Message& message);

  /// How many clients are present on a channel, on all servers: those whose subscription asked for it.
  Result<int64_t> ClientCount(int64_t orgID, std::string_view channel);
  /// How many clients of this server are subscribed.
  int64_t NumLocalSubscribers(int64_t orgID, std::string_view channel) const;
  /// False when a message would reach nobody, not even somebody who still waits for the answer to his subscription.
  /// Always true with other servers.
  bool MayHaveSubscribers(int64_t orgID, std::string_view channel) const;

  Statistics Count() const;

 private:
  const std::unique_ptr<Site> site;
};

}  // namespace lumeris::hub
