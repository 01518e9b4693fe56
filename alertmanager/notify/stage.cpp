#include "alertmanager/notify/stage.h"

#include <algorithm>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/timeinterval/timeinterval.h"
#include "alertmanager/types/multi_error.h"
#include "alertmanager/types/muter.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"

namespace lumeris::alertmanager::notify {
namespace {

using types::AlertSlice;

class RoutingStage final : public Stage {
 public:
  explicit RoutingStage(std::map<std::string, StagePtr> stages) : stages(std::move(stages)) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    const std::string* receiver = ctx.Value(ReceiverName);
    if (receiver == nullptr) {
      return errors::New("receiver missing");
    }
    const auto stage = stages.find(*receiver);
    if (stage == stages.end()) {
      return errors::New("stage for receiver missing");
    }
    return stage->second->Exec(ctx, logger, std::move(alerts));
  }

 private:
  const std::map<std::string, StagePtr> stages;
};

class MultiStage final : public Stage {
 public:
  explicit MultiStage(std::vector<StagePtr> stages) : stages(std::move(stages)) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    Passed passed{ctx, std::move(alerts)};
    for (const StagePtr& stage : stages) {
      if (passed.Alerts.empty()) {
        break;
      }
      passed = TRY(stage->Exec(passed.Ctx, logger, std::move(passed.Alerts)));
    }
    return passed;
  }

 private:
  const std::vector<StagePtr> stages;
};

class FanoutStage final : public Stage {
 public:
  explicit FanoutStage(std::vector<StagePtr> stages) : stages(std::move(stages)) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    types::MultiError failures;
    const auto run = [&](const StagePtr& stage) {
      if (const Result<Passed> outcome = stage->Exec(ctx, logger, alerts); !outcome.Ok()) {
        failures.Add(outcome.Err());
      }
    };
    tasks::Group others({}, tasks::Group::OnFailure::KeepGoing);
    for (size_t i = 1; i < stages.size(); ++i) {
      others.Start([&, i](const Context&) -> Result<> {
        run(stages[i]);
        return {};
      });
    }
    if (!stages.empty()) {
      run(stages.front());
    }
    if (const Result<> crashed = others.Wait(); !crashed) {
      failures.Add(crashed.Err());
    }
    TRY(failures.Outcome());
    return Passed{ctx, std::move(alerts)};
  }

 private:
  const std::vector<StagePtr> stages;
};

class GossipSettleStage final : public Stage {
 public:
  explicit GossipSettleStage(const cluster::ClusterPeer& peer) : peer(peer) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    TRY(peer.WaitReady(Waiting(ctx).Ctx()));
    return Passed{ctx, std::move(alerts)};
  }

 private:
  const cluster::ClusterPeer& peer;
};

class MuteStage final : public Stage {
 public:
  explicit MuteStage(types::Muter& muter) : muter(muter) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    std::erase_if(alerts, [this](const types::AlertPtr& alert) { return muter.Mutes(alert->Labels); });
    return Passed{ctx, std::move(alerts)};
  }

 private:
  types::Muter& muter;
};

class TimeMuteStage final : public Stage {
 public:
  using Intervals = std::map<std::string, std::vector<timeinterval::TimeInterval>>;

  explicit TimeMuteStage(Intervals times) : times(std::move(times)) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    if (const std::vector<std::string>* names = ctx.Value(MuteTimeIntervals)) {
      const Time* now = ctx.Value(Now);
      if (now == nullptr) {
        return errors::New("missing now timestamp");
      }
      if (TRY(IsInTimeIntervals(now->UTC(), *names))) {
        logger.Debug("Notifications not sent, route is within mute time");
        alerts.clear();
      }
    }
    return Passed{ctx, std::move(alerts)};
  }

 private:
  Result<bool> IsInTimeIntervals(const Time& now, const std::vector<std::string>& names) const {
    for (const std::string& name : names) {
      const auto intervals = times.find(name);
      if (intervals == times.end()) {
        return errors::Format("time interval %s doesn't exist in config", name);
      }
      if (std::ranges::any_of(intervals->second, [&](const auto& interval) { return interval.ContainsTime(now); })) {
        return true;
      }
    }
    return false;
  }

  const Intervals times;
};

class WaitStage final : public Stage {
 public:
  WaitStage(std::function<Duration()> wait, tasks::Clock& clock) : wait(std::move(wait)), clock(clock) {}

  Result<Passed> Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    const Duration place = wait();
    if (place <= 0s) {
      return Passed{ctx, std::move(alerts)};
    }
    TRY(tasks::Sleep(Waiting(ctx).Ctx(), clock, place));
    return LookAgain(ctx, std::move(alerts));
  }

 private:
  Result<Passed> LookAgain(const Context& ctx, AlertSlice alerts) const {
    const auto& latest = *TRY(Need(ctx, Latest, "latest alerts"));
    const Time& since = *TRY(Need(ctx, Now, "now timestamp"));
    const Time now = clock.Now();
    LeftToOthers left{.Since = since, .Turned = {}};
    for (types::AlertPtr& alert : alerts) {
      const types::AlertPtr before = std::exchange(alert, latest(alert));
      if (before->ResolvedAt(now) != alert->ResolvedAt(now) || before->StartsAt != alert->StartsAt) {
        left.Turned.insert(alert->Fingerprint());
      }
    }
    return Passed{ctx.With(Others, std::move(left)), std::move(alerts)};
  }

  const std::function<Duration()> wait;
  tasks::Clock& clock;
};

}  // namespace

StagePtr NewRoutingStage(std::map<std::string, StagePtr> stages) {
  return std::make_shared<RoutingStage>(std::move(stages));
}

StagePtr NewMultiStage(std::vector<StagePtr> stages) {
  return std::make_shared<MultiStage>(std::move(stages));
}

StagePtr NewFanoutStage(std::vector<StagePtr> stages) {
  return std::make_shared<FanoutStage>(std::move(stages));
}

StagePtr NewGossipSettleStage(const cluster::ClusterPeer& peer) {
  return std::make_shared<GossipSettleStage>(peer);
}

StagePtr NewMuteStage(types::Muter& muter) {
  return std::make_shared<MuteStage>(muter);
}

StagePtr NewTimeMuteStage(std::map<std::string, std::vector<timeinterval::TimeInterval>> times) {
  return std::make_shared<TimeMuteStage>(std::move(times));
}

StagePtr NewWaitStage(std::function<Duration()> wait, tasks::Clock& clock) {
  return std::make_shared<WaitStage>(std::move(wait), clock);
}

}  // namespace lumeris::alertmanager::notify
