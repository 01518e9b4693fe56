#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/gossip/node.h"
#include "base/time/duration.h"

namespace lumeris::gossip {

/// What a membership asks and tells its owner, from several threads at once. Where nothing else is said, it holds none
/// of its locks meanwhile.
class Delegate {
 public:
  virtual ~Delegate() = default;

  /// What this member tells about itself, in at most `limit` bytes. Asked whenever it makes itself known anew. Called
  /// under the membership's lock, as are the next two: they must be quick and not call back.
  virtual std::string NodeMeta(size_t limit) = 0;
  /// Messages to travel along to another member, as `BroadcastQueue::Take` gives them.
  virtual std::vector<std::string> GetBroadcasts(size_t overhead, size_t limit) = 0;
  /// Somebody says that this node is alive. An error keeps it out.
  virtual Result<> NotifyAlive(const Node& node) = 0;

  /// A message from another member, whichever way it came.
  virtual void NotifyMsg(std::string_view message) = 0;

  /// The whole state of this instance, for another one's `MergeRemoteState`. `isJoin` says that one of them joins.
  virtual std::string LocalState(bool isJoin) = 0;
  virtual void MergeRemoteState(std::string_view state, bool isJoin) = 0;

  /// All three are called one at a time, in the order in which things happened; `NotifyJoin` also for this member.
  virtual void NotifyJoin(const Node& node) = 0;
  virtual void NotifyLeave(const Node& node) = 0;
  virtual void NotifyUpdate(const Node& node) = 0;

  /// What travels along with the answer to a ping. The asker's `NotifyPingComplete` gets it.
  virtual std::string AckPayload() = 0;
  virtual void NotifyPingComplete(const Node& node, Duration latency, std::string_view payload) = 0;
};

}  // namespace lumeris::gossip
