#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "alertmanager/types/alert.h"
#include "base/context/context.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::alertmanager::cluster {
class ClusterPeer;
}
namespace lumeris::alertmanager::timeinterval {
struct TimeInterval;
}
namespace lumeris::alertmanager::types {
class Muter;
}

namespace lumeris::alertmanager::notify {

/// A step on the way of a notification. Stages don't change, so any number of flushes may pass one at a time.
class Stage {
 public:
  /// What goes on to the next stage.
  struct Passed {
    Context Ctx;
    types::AlertSlice Alerts;
  };

  /// The rest of the way, called once with what passes, or with why the way ends here. The notification may be over
  /// when it returns, and the stages destroyed. Dropping it ends the notification, too.
  using Next = std::move_only_function<void(Result<Passed>)>;

  virtual ~Stage() = default;

  /// Passes the alerts on or drops some; without any left, the later stages are skipped. What it has to wait for costs
  /// no thread: it returns, and `next` is called later, on the pool. The logger outlives the notification.
  virtual void Exec(const Context& ctx, const logging::Logger& logger, types::AlertSlice alerts, Next next) const = 0;
};

/// A stage that never waits.
class QuickStage : public Stage {
 public:
  void Exec(const Context& ctx, const logging::Logger& logger, types::AlertSlice alerts, Next next) const final {
    next(Pass(ctx, logger, std::move(alerts)));
  }

  virtual Result<Passed> Pass(const Context& ctx, const logging::Logger& logger, types::AlertSlice alerts) const = 0;
};

/// One stage may stand in several pipelines.
using StagePtr = std::shared_ptr<const Stage>;

/// Leads to the stage of the context's receiver.
StagePtr NewRoutingStage(std::map<std::string, StagePtr> stages);

/// Runs the stages one after the other.
StagePtr NewMultiStage(std::vector<StagePtr> stages);

/// Runs the stages side by side, and when all have ended it passes on what it got. The failure of one doesn't hold up
/// the others.
StagePtr NewFanoutStage(std::vector<StagePtr> stages);

// What these are given must outlive them.

/// Waits until the cluster has settled.
StagePtr NewGossipSettleStage(const cluster::ClusterPeer& peer);

/// Drops what is muted; the ends among it go on as `EndedMuted`.
StagePtr NewMuteStage(types::Muter& muter);

/// Mutes everything while one of the route's mute time intervals holds, which it finds by their names.
StagePtr NewTimeMuteStage(std::map<std::string, std::vector<timeinterval::TimeInterval>> times);

/// Lets the instances that come before this one go first, as long as `wait` says. Who has waited goes on with what is
/// known by then.
StagePtr NewWaitStage(std::function<Duration()> wait, tasks::Clock& clock);

}  // namespace lumeris::alertmanager::notify
