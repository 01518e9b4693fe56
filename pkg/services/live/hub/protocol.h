#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "pkg/services/live/hub/node.h"

// How clients and the hub talk: JSON in text messages. docs/live.md describes it for those who write clients.

namespace lumeris::hub {

struct Request {
  int64_t ID = 0;
  std::string Do;
  std::string Channel;
  std::string Method;
  json::Raw Data;
};
RECORD(Request);

/// Fails when the text is no such object, or has no id.
Result<Request> ParseRequest(std::string_view text);

// All of these are whole frames, ready to be sent.

std::string WelcomeFrame(std::string_view client);
/// An answer without data says only that all went well.
std::string AnswerFrame(int64_t id, const std::optional<std::string>& data);
std::string RefusalFrame(int64_t id, const ClientError& error);
std::string MessageFrame(std::string_view channel, std::string_view data);
/// `event` is "join" or "leave".
std::string PresenceFrame(std::string_view event, std::string_view channel, std::string_view client,
                          std::string_view user);
std::string GoodbyeFrame(const CloseReason& reason);

}  // namespace lumeris::hub
