#pragma once

#include <string>
#include <string_view>

#include "pkg/services/live/hub/node.h"

// What servers tell each other through Redis, of what happens on a channel.

namespace lumeris::hub {

struct Notice {
  std::string Event = "message";  ///< Or "join" or "leave", of the client below.
  std::string Client;
  std::string User;
  hub::Message Message;
};

/// The channel in Redis for a channel of the hub.
std::string RedisChannel(std::string_view channel);

/// The message's revision isn't in it: when there is one, it goes in front, in decimal. Fails for a message that is too
/// large for Redis to pass on.
Result<std::string> FormatNotice(const Notice& notice);

/// The notice's message refers to the text.
Result<Notice> ParseNotice(std::string_view text);

}  // namespace lumeris::hub
