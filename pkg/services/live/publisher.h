#pragma once

#include <cstdint>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::live {

/// Sends messages to the subscribers of live channels, on every server of the installation. Safe to use from any
/// thread.
class Publisher {
 public:
  virtual ~Publisher() = default;

  /// To a channel of the organisation, such as "zephrin/comment/dashboard/abc".
  virtual Result<> Publish(int64_t orgID, std::string_view channel, std::string_view data) = 0;
};

/// Sends messages to the subscribers who are connected to this server. Safe to use from any thread.
class LocalPublisher {
 public:
  virtual ~LocalPublisher() = default;

  virtual Result<> PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) = 0;
};

}  // namespace lumeris::live
