#pragma once

#include <memory>
#include <string>

#include "base/json/json.h"
#include "bench/endurance/fleet.h"
#include "pkg/services/live/hub/testkit/live_server.h"

namespace lumeris::endurance {

/// Follows one live channel, whose frames end with a column of numbers.
class Subscriber {
 public:
  /// The header signs in.
  Subscriber(const Fleet& fleet, size_t server, http::Header header, std::string channel)
      : url(text::Concat("ws://", fleet.Address(server), "/api/live/ws")),
        header(std::move(header)),
        channel(std::move(channel)) {}

  /// Connects unless it is connected, and returns when it is subscribed.
  Result<> Follow() {
    if (connection) {
      return {};
    }
    auto fresh = TRY(hub::testkit::Dial(url, header));
    TRY(fresh->Write({}, websocket::Opcode::Text, text::Format(R"({"id":1,"do":"subscribe","channel":%q})", channel)));
    const CancelScope limited = Context().WithTimeout(Patience);
    for (json::Value message; message["id"].AsInt64() != 1;) {
      message = TRY(json::Parse(TRY(fresh->Read(limited)).Data));
      if (message.Find("error") != nullptr) {
        return errors::Format("the subscription is refused: %s", message["error"].String());
      }
    }
    connection = std::move(fresh);
    return {};
  }

  /// Returns when this number has come. After a failure it has to follow anew.
  Result<> Await(int64_t number) {
    const CancelScope limited = Context().WithTimeout(Patience);
    for (json::Value last; last.AsInt64() != number;) {
      const Result<websocket::Message> message = connection->Read(limited);
      if (!message) {
        connection.reset();
        return message.Err();
      }
      const json::Value columns = TRY(json::Parse(message->Data))["data"]["data"]["values"];
      last = columns.Size() == 0 ? json::Value() : columns.At(columns.Size() - 1).At(0);
    }
    return {};
  }

 private:
  static constexpr Duration Patience = 1min;

  const std::string url;
  const http::Header header;
  const std::string channel;
  std::unique_ptr<websocket::Connection> connection;
};

}  // namespace lumeris::endurance
