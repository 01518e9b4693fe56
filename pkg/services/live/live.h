#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace http { struct Request; class ResponseWriter; }
namespace managedstream { struct ManagedChannel; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::live {

/// Live messaging, as the API offers it. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether the page that asks for a WebSocket may have one. The answer to a no is 403.
  virtual bool AllowsOrigin(const http::Request& request) const = 0;

  /// Makes the request a live connection of the user.
  virtual void Connect(http::ResponseWriter& writer, const http::Request& request, const user::SignedInUser& user) = 0;

  /// Publishes what the user sends to a channel of his organisation, if he may, or what the channel makes of it. Fails
  /// with `plugin_sdk::live::ErrInvalidChannelID`, with the `hub::ClientError` that he would get over a connection, or
  /// with `ErrCanceled` when he has left.
  virtual Result<> Publish(const Context& ctx, const user::SignedInUser& user, std::string_view channel,
                           std::string data) = 0;

  /// The channels with a last frame, on all servers.
  virtual Result<std::vector<managedstream::ManagedChannel>> ListChannels(const Context& ctx, int64_t orgID) = 0;

  // To be called after a data source was changed or deleted. They don't wait.
  virtual void HandleDatasourceUpdate(int64_t orgID, std::string_view uid) = 0;
  virtual void HandleDatasourceDelete(int64_t orgID, std::string_view uid) = 0;
};

}  // namespace lumeris::live
