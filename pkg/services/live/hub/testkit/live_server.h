#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/http/testkit/test_server.h"
#include "base/http/transport.h"
#include "base/prom/registry.h"
#include "base/testkit/manual_clock.h"
#include "base/websocket/connection.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/hub/node.h"

namespace lumeris::hub::testkit {

/// Lets everybody do everything, until a test says otherwise.
struct OpenGate : Gatekeeper {
  std::optional<CloseReason> OnConnect(const Client& client, int64_t clients) override {
    return Connect(client, clients);
  }
  void OnDisconnect(const Client& client, const CloseReason& reason) override { Disconnect(client, reason); }
  Result<live::SubscribeReply> OnSubscribe(const Client& client, std::string_view channel, std::string data) override {
    return Subscribe(client, channel, std::move(data));
  }
  Result<> OnPublish(const Client& client, std::string_view channel, std::string data) override {
    return Publish(client, channel, std::move(data));
  }
  Result<MethodAnswer> OnMethodCall(const Client& client, std::string_view method, std::string data) override {
    return Call(client, method, std::move(data));
  }

  std::function<std::optional<CloseReason>(const Client&, int64_t)> Connect = [](auto&&...) { return std::nullopt; };
  std::function<void(const Client&, const CloseReason&)> Disconnect = [](auto&&...) {};
  std::function<Result<live::SubscribeReply>(const Client&, std::string_view, std::string)> Subscribe = [](auto&&...) {
    return live::SubscribeReply();
  };
  std::function<Result<>(const Client&, std::string_view, std::string)> Publish = [](auto&&...) { return Result<>(); };
  std::function<Result<MethodAnswer>(const Client&, std::string_view, std::string)> Call =
      [](const Client&, std::string_view, std::string data) { return MethodAnswer{.Data = std::move(data)}; };
};

/// Opens a WebSocket. `header` goes with the handshake.
Result<std::unique_ptr<websocket::Connection>> Dial(std::string_view url, const http::Header& header);

/// A browser's end of a live connection.
class LiveClient {
 public:
  /// Connects to a URL such as "ws://host:port/path", and takes the welcome. `header` goes with the handshake.
  explicit LiveClient(std::string_view url, const http::Header& header = {});

  void Send(std::string_view request);
  /// The next text from the server, or how it closed: "closed 3001 shutdown". Throws after a minute.
  std::string Read();
  /// Sends a request and reads.
  std::string Ask(std::string_view request) {
    Send(request);
    return Read();
  }

  const std::string& Welcome() const { return welcome; }
  websocket::Connection& Connection() { return *connection; }

 private:
  std::unique_ptr<websocket::Connection> connection;
  std::string welcome;
};

/// A hub on a port of its own.
class LiveServer {
 public:
  explicit LiveServer(Gatekeeper& gatekeeper);

  LiveClient Connect() const { return LiveClient("ws://" + http.Address()); }

  lumeris::testkit::ManualClock Clock;
  prom::Registry Metrics;
  hub::Node Node;

 private:
  http::testkit::TestServer http;
};

}  // namespace lumeris::hub::testkit
