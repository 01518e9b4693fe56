/*
 * Joins two servers with a common gatekeeper through one Redis, for tests across servers.
 */
#include "pkg/services/live/hub/testkit/live_cluster.h"

#include "base/testkit/expect.h"
#include "pkg/services/live/hub/notice.h"

namespace lumeris::hub::testkit {

LiveCluster::LiveCluster(Gatekeeper& gatekeeper) : First(gatekeeper), Second(gatekeeper) {
  MUST(First.Node.Join(Redis.Address()));
  MUST(Second.Node.Join(Redis.Address()));
}

void LiveCluster::AwaitFollowers(std::string_view channel, int64_t count) {
  const std::string name = RedisChannel(channel);
  // Redis answers with the name and then its number of subscribers, hence element 1.
  EXPECT_SOON(MUST(Client.Do({}, {"PUBSUB", "NUMSUB", name})).Elements.at(1).Integer, count);
}

}  // namespace lumeris::hub::testkit
