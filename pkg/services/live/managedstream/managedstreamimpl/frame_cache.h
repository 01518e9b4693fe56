#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/tasks/mutex.h"
#include "pkg/services/live/managedstream/managedstreamimpl/push_rate.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::managedstream {

/// The last frame of a channel, as subscribers get it.
struct LastFrame {
  std::string Schema;  ///< {"schema":...}
  std::string Whole;   ///< {"schema":...,"data":...}
  /// Grows with each frame of the channel.
  uint64_t Revision = 0;
};

/// A channel that somebody pushes to.
class PushedChannel {
 public:
  explicit PushedChannel(std::string name) : name(std::move(name)) {}

  const std::string& Name() const { return name; }

  /// Held from keeping a frame until it is sent, so that frames go out in the order in which they were kept.
  tasks::Mutex Pushing;

 private:
  friend class FrameCache;

  size_t Size() const { return sizeof(*this) + name.size() + last.Schema.size() + last.Whole.size(); }

  const std::string name;

  // Guarded by the cache.
  LastFrame last;
  PushRate rate;
  Instant lastPush{};
  bool isKept = true;
};

/// What was pushed on this server. It forgets a channel seven days after its last push, and when an organisation's
/// channels take too much room, those pushed longest ago. Safe to use from any thread.
class FrameCache {
 public:
  explicit FrameCache(const tasks::Clock& clock) : clock(clock) {}

  /// The channel, which counts as pushed to now.
  std::shared_ptr<PushedChannel> Touch(int64_t orgID, std::string_view channel);

  /// Gives the frame its revision.
  void Update(int64_t orgID, PushedChannel& channel, LastFrame& frame);

  std::optional<LastFrame> Get(int64_t orgID, std::string_view channel);

  struct Listed {
    std::string Channel;
    std::string Schema;
    int64_t MinuteRate = 0;
  };
  /// In the order of their names.
  std::vector<Listed> List(int64_t orgID);

 private:
  using Order = std::list<std::shared_ptr<PushedChannel>>;

  struct Organisation {
    Order ByLastPush;  ///< The latest at the end.
    std::map<std::string_view, Order::iterator> Channels;
    size_t Size = 0;
  };

  void Trim(Organisation& organisation) const;

  const tasks::Clock& clock;
  std::mutex mutex;
  std::map<int64_t, Organisation> organisations;
  uint64_t lastRevision = 0;
};

}  // namespace lumeris::managedstream
