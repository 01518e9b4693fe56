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

/// A step on the way of a notification. Stages don't change, so any number of flushes may use one at once.
class Stage {
 public:
  /// What goes on to the next stage.
  struct Passed {
    Context Ctx;
    types::AlertSlice Alerts;
  };

  /// Runs the later stages. Called once, with what passes on or with the failure that ends the notification here. The
  /// notification may be over when it returns, and the stages destroyed. Dropping it ends the notification, too.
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

// What the following stages are given must outlive them.

/// Waits until the cluster has settled.
StagePtr NewGossipSettleStage(const cluster::ClusterPeer& peer);

/// Drops muted alerts that fire; resolved ones pass, and are listed in `ResolvedMuted`.
StagePtr NewMuteStage(types::Muter& muter);

/// Mutes everything while one of the route's mute time intervals holds, which it finds by their names.
StagePtr NewTimeMuteStage(std::map<std::string, std::vector<timeinterval::TimeInterval>> times);

/// Waits as long as `wait` says, so that the instances that come before this one notify first. Then the latest reports
/// of the alerts go on.
StagePtr NewWaitStage(std::function<Duration()> wait, tasks::Clock& clock);

}  // namespace lumeris::alertmanager::notify
