/*
 * Turns an HTTP request into a WebSocket and passes its messages to a callback. ServePushes
 * completes the handshake, takes the connection out of the HTTP server and starts a PushSocket on
 * the event loops that came with it. After that the handlers of the socket do the work: messages
 * go to the callback, pings are the moments when the age is checked, and the end is logged.
 */
#include "pkg/api/live/push_socket.h"

#include "base/crypto/random.h"
#include "base/websocket/accept.h"
#include "base/websocket/resting_connection.h"
#include "pkg/infra/log/log.h"

namespace lumeris::api {
namespace {

constexpr uint16_t CloseRefused = 1008;
constexpr uint16_t CloseSignInAgain = 3003;

constexpr Duration PingInterval = 25s;
// 25 s * 10 / 9 makes a silence of about 27.8 s, so the answer to a ping has some 2.8 s to arrive.
// Pushed messages do not extend that time.
constexpr websocket::RestingConnection::Limits PushLimits{
    .PingInterval = PingInterval, .Silence = PingInterval * 10 / 9, .OnlyPongsCount = true};

class PushSocket final : public websocket::RestingConnection {
 public:
  // The lifetime is drawn for each connection, from 55 minutes to just under 65, so clients that
  // connected together do not all come back together.
  PushSocket(http::Surrendered taken, tasks::Clock& clock, std::function<bool(const std::string& message)> take)
      : RestingConnection(std::move(taken), PushLimits, clock),
        take(std::move(take)),
        clock(clock),
        expiry(clock.Monotonic() + 55min + std::chrono::seconds(crypto::RandomBelow(600))) {}

 private:
  void OnMessage(websocket::Message message) override {
    if (!take(message.Data)) {
      Close(CloseRefused, "refused");
    }
  }

  /// After about an hour the client has to show anew who it is.
  void OnPing() override {
    // Looked at only when a ping is due, so the close can come up to one ping interval after
    // `expiry`.
    if (clock.Monotonic() >= expiry) {
      Close(CloseSignInAgain, "sign in again");
    }
  }

  void OnEnd(const Error& reason) override {
    static const log::Logger logger = log::New("live.push_ws");
    logger.Debug("Error reading websocket connection", "error", reason);
  }

  const std::function<bool(const std::string& message)> take;
  tasks::Clock& clock;
  const Instant expiry;
};

}  // namespace

void ServePushes(http::ResponseWriter& writer, const http::Request& request, tasks::Clock& clock,
                 std::function<bool(const std::string& message)> take) {
  if (!websocket::Accept(writer, request)) {
    return;
  }
  static const log::Logger logger = log::New("live.push_ws");
  Result<http::Surrendered> taken = http::TakeOver(writer);
  if (!taken) {
    logger.Error("Failed to take over a push connection", "error", taken.Err());
    return;
  }
  // Fetched first, because the next statement moves from `taken`.
  net::EventLoops& loops = taken->Loops;
  const auto socket = std::make_shared<PushSocket>(*std::move(taken), clock, std::move(take));
  if (const Result<> started = socket->Start(loops); !started) {
    logger.Error("Failed to watch a push connection", "error", started.Err());
  }
}

}  // namespace lumeris::api
