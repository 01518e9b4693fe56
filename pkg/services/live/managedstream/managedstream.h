#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "pkg/services/live/channel_handler.h"

namespace lumeris::data {
struct Frame;
}

/// Live channels whose last frame the server keeps, so that a new subscriber begins with it.
namespace lumeris::managedstream {

/// As it is listed.
struct ManagedChannel {
  std::string Channel;
  int64_t MinuteRate = 0;  ///< Pushes within the last minute.
  json::Raw Data;          ///< The schema of the last frame.
};
RECORD(ManagedChannel);

/// The channels of one scope and namespace in an organisation. As a channel handler it serves all their paths.
class NamespaceStream : public live::ChannelHandler {
 public:
  /// Keeps the frame as the channel's last one and sends it to the subscribers: whole when the schema has changed, else
  /// its data only. The frames of a channel go out in the order in which they were kept.
  virtual Result<> Push(const Context& ctx, std::string_view path, const data::Frame& frame) = 0;
};

/// Safe to use from any thread.
class Runner {
 public:
  virtual ~Runner() = default;

  /// Asking for a stream leaves nothing behind, only pushing does. `scope` and `ns` may be empty.
  virtual std::shared_ptr<NamespaceStream> GetOrCreateStream(int64_t orgID, std::string_view scope,
                                                             std::string_view ns) = 0;

  /// The channels of the organisation that this server knows, in the order of their names.
  virtual Result<std::vector<ManagedChannel>> GetManagedChannels(int64_t orgID) = 0;
};

}  // namespace lumeris::managedstream
