#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/redis/client.h"
#include "pkg/services/live/managedstream/managedstreamimpl/frame_cache.h"

namespace lumeris::hub {
struct Message;
}

namespace lumeris::managedstream {

/// The last frames of channels as several servers share them, in Redis. Each is there for seven days. Safe to use from
/// any thread.
class SharedFrames {
 public:
  explicit SharedFrames(const std::string& address) : client({.Address = address, .Timeout = 1s}) {}

  /// Fails when Redis doesn't answer.
  Result<> Ping() { return client.Do({}, {"PING"}).Status(); }

  /// Keeps the frame, and in the same step publishes the message on all servers, if there is one: so they hear of
  /// frames in the order in which those were kept. Returns the revision.
  Result<uint64_t> Update(const Context& ctx, int64_t orgID, std::string_view channel, const LastFrame& frame,
                          const hub::Message* message);

  Result<std::optional<LastFrame>> Get(const Context& ctx, int64_t orgID, std::string_view channel);

 private:
  redis::Client client;
};

}  // namespace lumeris::managedstream
