/*
 * Builds the pipeline that a group's alerts go through before they are sent, out of stages that
 * route, line up, fan out, mute or wait. A stage gets a context and alerts, and hands its outcome
 * to `Next`, at once or after a wait; a failure goes the same way. Stages tell later ones what
 * they did through the context: muting leaves `ResolvedMuted` there, and waiting leaves `Others`.
 * Stages, loggers and whatever is held by reference must live until the outcome has been handed
 * on.
 */
#include "alertmanager/notify/stage.h"

#include <algorithm>
#include <atomic>

#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/timeinterval/timeinterval.h"
#include "alertmanager/types/multi_error.h"
#include "alertmanager/types/muter.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"
#include "base/tasks/then.h"

namespace lumeris::alertmanager::notify {
namespace {

using types::AlertSlice;

// Looks up the stage by the receiver's name in the context and hands `next` over to it, so the
// outcome doesn't come back through here.
class RoutingStage final : public Stage {
 public:
  explicit RoutingStage(std::map<std::string, StagePtr> stages) : stages(std::move(stages)) {}

  void Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts, Next next) const override {
    const std::string* receiver = ctx.Value(ReceiverName);
    if (receiver == nullptr) {
      return next(errors::New("receiver missing"));
    }
    const auto stage = stages.find(*receiver);
    if (stage == stages.end()) {
      return next(errors::New("stage for receiver missing"));
    }
    stage->second->Exec(ctx, logger, std::move(alerts), std::move(next));
  }

 private:
  const std::map<std::string, StagePtr> stages;
};

// Runs the stages in order, each with the context and alerts that the one before passed on.
class MultiStage final : public Stage {
 public:
  explicit MultiStage(std::vector<StagePtr> stages) : stages(std::move(stages)) {}

  void Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts, Next next) const override {
    GoOn(0, Passed{ctx, std::move(alerts)}, logger, std::move(next));
  }

 private:
  // Takes the outcome of the stage before `index`. With three stages, `GoOn(3)` hands on the
  // outcome of the last. A failure ends the chain early, and so does an empty list, which is a
  // success: later stages then don't run at all.
  void GoOn(size_t index, Result<Passed> passed, const logging::Logger& logger, Next next) const {
    if (!passed || passed->Alerts.empty() || index == stages.size()) {
      return next(std::move(passed));
    }
    // `passed` is gone once this method returns, perhaps before the stage is done. A stage that
    // goes on later must therefore keep its own copy of the context, as `WaitStage` does.
    stages[index]->Exec(passed->Ctx, logger, std::move(passed->Alerts),
                        [this, index, &logger, next = std::move(next)](Result<Passed> outcome) mutable {
                          GoOn(index + 1, std::move(outcome), logger, std::move(next));
                        });
  }

  const std::vector<StagePtr> stages;
};

// Gives each stage the same alerts, waits for all of them and passes on what it was given itself,
// not what they passed on. One that fails doesn't stop the others, but makes the whole fail.
class FanoutStage final : public Stage {
 public:
  explicit FanoutStage(std::vector<StagePtr> stages) : stages(std::move(stages)) {}

  void Exec(const Context& ctx, const logging::Logger& logger, AlertSlice alerts, Next next) const override {
    // With two stages, `Left` starts at 3. Without any, it starts at 1, and the alerts are passed
    // on at once.
    const auto ways = std::make_shared<Ways>(Passed{ctx, alerts}, std::move(next), stages.size() + 1);
    for (const StagePtr& stage : stages) {
      stage->Exec(ctx, logger, alerts, [ways](const Result<Passed>& outcome) { ways->End(outcome.Status()); });
    }
    ways->End({});  // Counted too, so that `Next` isn't called before all stages have begun.
  }

 private:
  // Lives as long as a callback holds it, so it outlasts `Exec` if stages end later.
  struct Ways {
    void End(const Result<>& outcome) {
      if (!outcome) {
        Failures.Add(outcome.Err());
      }
      // Stages may end on different threads, but just one call brings the count to zero, and that
      // one calls `Next`.
      if (--Left == 0) {
        const Result<> all = Failures.Outcome();
        // Taken out first, so that what `Next` holds is released after the call, even if another
        // callback still holds this object.
        std::exchange(Next, nullptr)(all ? Result<Passed>(std::move(Given)) : all.Err());
      }
    }

    Passed Given;
    Stage::Next Next;
    std::atomic<size_t> Left;
    types::MultiError Failures{};
  };

  const std::vector<StagePtr> stages;
};

class GossipSettleStage final : public Stage {
 public:
  explicit GossipSettleStage(const cluster::ClusterPeer& peer) : peer(peer) {}

  void Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts, Next next) const override {
    // If the wait fails, its error is handed on and the alerts go no further.
    peer.WaitReady(ctx,
                   [passed = Passed{ctx, std::move(alerts)}, next = std::move(next)](const Result<>& ready) mutable {
                     next(ready ? Result<Passed>(std::move(passed)) : ready.Err());
                   });
  }

 private:
  const cluster::ClusterPeer& peer;
};

/// Drops the muted alerts that fire, and adds the resolved ones to `ResolvedMuted`.
Stage::Passed Mute(const Context& ctx, AlertSlice alerts, const std::function<bool(const types::Alert&)>& isMuted) {
  const std::set<types::Fingerprint>* before = ctx.Value(ResolvedMuted);
  // Starts with what earlier mute stages found: if one marked `a` and this one marks `b`, the
  // context gets both.
  std::set<types::Fingerprint> resolved = before != nullptr ? *before : std::set<types::Fingerprint>();
  bool anyMuted = before != nullptr;
  std::erase_if(alerts, [&](const types::AlertPtr& alert) {
    if (!isMuted(*alert)) {
      return false;
    }
    // Set for firing alerts too, so the context then has `ResolvedMuted`, perhaps empty. Its
    // presence shows that something was muted, even if nothing resolved was.
    anyMuted = true;
    const bool fires = alert->EndsAt.IsZero();
    if (!fires) {
      resolved.insert(alert->Fingerprint());
    }
    // Resolved alerts stay in the list, so that later stages can still log them.
    return fires;
  });
  return {anyMuted ? ctx.With(ResolvedMuted, std::move(resolved)) : ctx, std::move(alerts)};
}

class MuteStage final : public QuickStage {
 public:
  explicit MuteStage(types::Muter& muter) : muter(muter) {}

  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts) const override {
    return Mute(ctx, std::move(alerts), [this](const types::Alert& alert) { return muter.Mutes(alert.Labels); });
  }

 private:
  types::Muter& muter;
};

class TimeMuteStage final : public QuickStage {
 public:
  using Intervals = std::map<std::string, std::vector<timeinterval::TimeInterval>>;

  explicit TimeMuteStage(Intervals times) : times(std::move(times)) {}

  Result<Passed> Pass(const Context& ctx, const logging::Logger& logger, AlertSlice alerts) const override {
    if (const std::vector<std::string>* names = ctx.Value(MuteTimeIntervals)) {
      // The time comes from the context and not from a clock, so a wait in an earlier stage
      // doesn't change the answer.
      const Time* now = ctx.Value(Now);
      if (now == nullptr) {
        return errors::New("missing now timestamp");
      }
      if (TRY(IsInTimeIntervals(now->UTC(), *names))) {
        logger.Debug("Notifications not sent, route is within mute time");
        // Mutes the whole group. If none of its alerts is resolved, the list is empty now, and a
        // `MultiStage` ends here.
        return Mute(ctx, std::move(alerts), [](const types::Alert&) { return true; });
      }
    }
    return Passed{ctx, std::move(alerts)};
  }

 private:
  // Names are tried in order until one has an interval that contains `now`. An unknown name that
  // is reached before that is an error.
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

  void Exec(const Context& ctx, const logging::Logger& /*logger*/, AlertSlice alerts, Next next) const override {
    // Asked anew for each run, so the wait can differ from one to the next.
    const Duration place = wait();
    // Without a wait nothing can have changed meanwhile, so `Others` isn't set, and `Latest` and
    // `Now` aren't needed.
    if (place <= 0s) {
      return next(Passed{ctx, std::move(alerts)});
    }
    tasks::SleepThen(ctx, clock, place,
                     [this, ctx, alerts = std::move(alerts), next = std::move(next)](const Result<>& waited) mutable {
                       next(waited ? LookAgain(ctx, std::move(alerts)) : waited.Err());
                     });
  }

 private:
  // Replaces the alerts by their latest versions after the wait, and notes which of them changed
  // during it.
  Result<Passed> LookAgain(const Context& ctx, AlertSlice alerts) const {
    const auto& latest = *TRY(Need(ctx, Latest, "latest alerts"));
    const Time& since = *TRY(Need(ctx, Now, "now timestamp"));
    const Time now = clock.Now();
    LeftToOthers left{.Since = since, .Changed = {}};
    for (types::AlertPtr& alert : alerts) {
      const types::AlertPtr before = std::exchange(alert, latest(alert));
      // Both versions are judged at the same `now`, so an alert whose known end passed during the
      // wait hasn't changed. One that was resolved and fires again looks the same by its state,
      // but has another `StartsAt`.
      if (before->ResolvedAt(now) != alert->ResolvedAt(now) || before->StartsAt != alert->StartsAt) {
        left.Changed.insert(alert->Fingerprint());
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

// The stage keeps a reference, so `muter` must outlive it. What it mutes may change between runs.
StagePtr NewMuteStage(types::Muter& muter) {
  return std::make_shared<MuteStage>(muter);
}

StagePtr NewTimeMuteStage(std::map<std::string, std::vector<timeinterval::TimeInterval>> times) {
  return std::make_shared<TimeMuteStage>(std::move(times));
}

// `wait` is moved into the stage, but `clock` is only referred to and must outlive it.
StagePtr NewWaitStage(std::function<Duration()> wait, tasks::Clock& clock) {
  return std::make_shared<WaitStage>(std::move(wait), clock);
}

}  // namespace lumeris::alertmanager::notify
