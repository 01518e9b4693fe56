/*
 * Collects the alerts of a group and hands them to the notification pipeline in timed flushes.
 * Insert stores an alert and works out whether it needs an earlier flush, RescheduleFlush sets the
 * timer for that, and the timer runs BeginFlush. From there the flush travels as one owned object
 * through the wait for a turn and through the pipeline, and its destruction, on whichever path,
 * runs EndFlush. `mutex` guards the times and flags, not the alert store.
 */
#include "alertmanager/dispatch/group.h"

#include <algorithm>

#include "alertmanager/dispatch/route.h"
#include "alertmanager/dispatch/turns.h"
#include "alertmanager/notify/stage.h"
#include "base/logging/logger.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"

namespace lumeris::alertmanager::dispatch {

RunningFlushes::Flush RunningFlushes::Begin() {
  // Wait reads the count under the same mutex. So once Close was called, either Wait sees this
  // flush, or the flush sees the closing and doesn't begin.
  const std::lock_guard lock(mutex);
  if (patience.IsDone()) {
    return nullptr;
  }
  ++count;
  return Flush(this);
}

void RunningFlushes::End() {
  const std::lock_guard lock(mutex);
  --count;
  // Notified under the mutex, so a waiter can't return, and perhaps destroy this object, while the
  // call still uses the condition variable.
  allEnded.notify_all();
}

void RunningFlushes::Wait(const Context& ctx) {
  std::unique_lock lock(mutex);
  tasks::WaitUntil(ctx, lock, allEnded, [this] { return count == 0; }).Ignore();
}

/// A flush, owned by whatever it waits for. Destroying it ends the flush.
struct AggrGroup::Flush {
  // Runs while the members still exist. They then go in reverse order: `Closing` before
  // `Patience`, which its callback refers to, and `Group` before `Running`.
  ~Flush() { Group->EndFlush(); }

  RunningFlushes::Flush Running;  // Destroyed last, for then the dispatcher may be destroyed.
  std::shared_ptr<AggrGroup> Group;
  GroupTurns::Turn Turn{};
  CancelScope Life{};
  CancelScope Patience{};  // Ends before `Life` when the dispatcher is closed.
  Subscription Closing{};
};

AggrGroup::AggrGroup(const Dispatcher::Environment& environment, const Route& route, types::LabelSet labels,
                     RunningFlushes& running)
    : environment(environment),
      route(route),
      labels(std::move(labels)),
      key(text::Concat(route.Key(), ":", this->labels.String())),
      running(running),
      flushes(environment.Clock, [this](const Context&) { BeginFlush(); }, running.Patience()) {}

bool AggrGroup::Insert(types::Fingerprint fingerprint, const types::AlertPtr& alert) {
  // Stored before the lock is taken, so a flush that clears `hastened` after this call has set it
  // finds the alert.
  alerts.Set(fingerprint, alert);
  const Time now = environment.Clock.Now();
  const std::lock_guard lock(mutex);
  if (alert->Unconfirmed ? hasBegun : hasFlushed && !alert->FirstSinceRestart) {
    return false;
  }
  // With a group wait of 30s, an alert before the first flush that started 45s ago is due at once,
  // but one that started 10s ago waits the full 30s, not 20s. An unconfirmed alert waits for its
  // own end instead.
  Duration wait = route.Options().GroupWait;
  if (alert->Unconfirmed) {
    wait = std::max<Duration>(alert->EndsAt - now, 0s);
  } else if (!hasFlushed && alert->StartsAt + wait < now) {
    wait = 0s;
  }
  const Instant next = tasks::SaturatingAdd(environment.Clock.Monotonic(), wait);
  if (next >= std::min(due, hastened)) {
    return false;
  }
  hastened = next;
  return true;
}

void AggrGroup::RescheduleFlush() {
  const std::lock_guard lock(mutex);
  if (hastened < due) {
    due = hastened;
    flushes.WakeAt(due);
  }
}

void AggrGroup::BeginFlush() {
  RunningFlushes::Flush begun = running.Begin();
  std::shared_ptr<AggrGroup> self = weak_from_this().lock();  // Null when the group is just being removed.
  if (begun == nullptr || self == nullptr) {
    return;
  }
  const RouteOpts& options = route.Options();
  {
    const std::lock_guard lock(mutex);
    // If a flush is still under way and `due` has passed, this wake isn't lost: EndFlush wakes the
    // timer again.
    if (isFlushing || environment.Clock.Monotonic() < due) {
      return;  // Woken for a time that has been replaced since.
    }
    isFlushing = true;
    hasBegun = true;
    hasFlushed =
        hasFlushed || std::ranges::any_of(alerts.List(), [](const auto& alert) { return !alert->Unconfirmed; });
    hastened = Never;
    // Counted from the start of this flush, not from its end. With an interval of 5min, a flush
    // that takes 7min is followed by the next at once.
    due = tasks::SaturatingAdd(environment.Clock.Monotonic(), options.GroupInterval);
    flushes.WakeAt(due);
  }
  auto flush = std::make_unique<Flush>(std::move(begun), std::move(self));
  // The callback owns the flush and through it a reference to the group, which keeps `this` valid.
  // Without a turn the flush is dropped with the callback, and EndFlush clears `isFlushing`.
  environment.Turns.Take(running.Patience(), {options.Receiver, key},
                         [this, flush = std::move(flush)](Result<GroupTurns::Turn> turn) mutable {
                           // A closed dispatcher gets no turn: its alerts may be old, and the next one is waiting.
                           if (turn) {
                             flush->Turn = std::move(*turn);
                             RunPipeline(std::move(flush));
                           }
                         });
}

void AggrGroup::EndFlush() {
  const std::lock_guard lock(mutex);
  isFlushing = false;
  if (environment.Clock.Monotonic() >= due) {
    flushes.Wake();
  }
}

void AggrGroup::RunPipeline(std::unique_ptr<Flush> flush) {
  types::AlertSlice held = alerts.List();
  if (held.empty()) {
    return;
  }
  std::ranges::sort(held, [](const auto& left, const auto& right) { return ComesBefore(*left, *right); });

  const logging::Logger& logger = environment.Logger;
  const Time now = environment.Clock.Now();
  if (logger.Enabled(logging::Level::Debug)) {
    std::vector<std::string> described;
    for (const types::AlertPtr& alert : held) {
      described.push_back(alert->Describe(now));
    }
    logger.Debug("flushing", "aggrGroup", key, "alerts", described);
  }
  types::AlertSlice toSend;
  for (const types::AlertPtr& alert : held) {
    toSend.push_back(ForNotification(*alert));
  }

  const Context ctx = ContextOf(*flush, now);
  environment.Pipeline.Exec(
      ctx, logger, std::move(toSend),
      [this, now, held = std::move(held), flush = std::move(flush)](const Result<notify::Stage::Passed>& outcome) {
        if (!outcome) {
          // When the dispatcher stops, the flush may hear of that before `Patience` does, so `Life` counts too.
          const bool wasStopped = running.Life().IsDone() || running.Patience().IsDone();
          environment.Logger.Log(wasStopped ? logging::Level::Debug : logging::Level::Error, "Notify for alerts failed",
                                 "num_alerts", held.size(), "err", outcome.Err());
          return;
        }
        // `now` is when this run began. An alert that ends 5s later, while the pipeline is at
        // work, was handed over without an end, so it must stay for a later flush to report it as
        // resolved.
        for (const types::AlertPtr& alert : held) {
          if (alert->ResolvedAt(now)) {
            alerts.Delete(alert->Fingerprint(), alert);
          }
        }
      });
}

Context AggrGroup::ContextOf(Flush& flush, const Time& now) {
  const RouteOpts& options = route.Options();
  flush.Life = running.Life().WithTimeout(environment.Timeout(options.GroupInterval));
  const Context whole = flush.Life.With(notify::Now, now)
                            .With(notify::GroupKey, key)
                            .With(notify::GroupLabels, labels)
                            .With(notify::ReceiverName, options.Receiver)
                            .With(notify::RepeatInterval, options.RepeatInterval)
                            .With(notify::MuteTimeIntervals, options.MuteTimeIntervals)
                            .With(notify::ActiveTimeIntervals, options.ActiveTimeIntervals)
                            .With(notify::Latest, [this](const types::AlertPtr& alert) {
                              const types::AlertPtr latest = alerts.Get(alert->Fingerprint());
                              return latest != nullptr ? ForNotification(*latest) : alert;
                            });
  // `Patience` derives from `whole`, so it ends with `Life` too. The other way round, cancelling
  // it on Close leaves `whole` running for whoever takes that from the returned context.
  flush.Patience = whole.WithCancel();
  flush.Closing = running.Patience().OnDone([&patience = flush.Patience] { patience.Cancel(); });
  return flush.Patience.With(notify::ForContactPoints, whole);
}

types::AlertPtr AggrGroup::ForNotification(const types::Alert& alert) const {
  // The stored alert must keep its end, by which RunPipeline decides on removal, so only a copy is
  // changed.
  const auto copy = std::make_shared<types::Alert>(alert);
  // An end in the future is only assumed, so notifications don't have it.
  if (!copy->ResolvedAt(environment.Clock.Now())) {
    copy->EndsAt = {};
  }
  return copy;
}

}  // namespace lumeris::alertmanager::dispatch
