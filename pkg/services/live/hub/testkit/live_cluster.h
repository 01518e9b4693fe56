#pragma once

#include "base/redis/client.h"
#include "base/redis/testkit/server.h"
#include "pkg/services/live/hub/testkit/live_server.h"

namespace lumeris::hub::testkit {

/// Two hubs that share a Redis. Nobody answers surveys yet.
struct LiveCluster {
  explicit LiveCluster(Gatekeeper& gatekeeper);

  /// Returns when so many servers follow the channel, such as "1/a".
  void AwaitFollowers(std::string_view channel, int64_t count);

  redis::testkit::Server Redis;
  redis::Client Client{{.Address = Redis.Address()}};
  LiveServer First;
  LiveServer Second;
};

}  // namespace lumeris::hub::testkit
