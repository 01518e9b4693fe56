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
  const std::lock_guard lock(mutex);
  if (isClosed) {
    return nullptr;
  }
  ++count;
  return Flush(this);
}

void RunningFlushes::End() {
  const std::lock_guard lock(mutex);
  --count;
  allEnded.notify_all();
}

void RunningFlushes::Close() {
  {
    const std::lock_guard lock(mutex);
    isClosed = true;
  }
  patience.Cancel();
}

void RunningFlushes::Wait(const Context& ctx) {
  std::unique_lock lock(mutex);
  tasks::WaitUntil(ctx, lock, allEnded, [this] { return count == 0; }).Ignore();
}

AggrGroup::AggrGroup(const Dispatcher::Environment& environment, const Route& route, types::LabelSet labels,
                     RunningFlushes& running, const Context& parent)
    : environment(environment),
      route(route),
      labels(std::move(labels)),
      key(text::Concat(route.Key(), ":", this->labels.String())),
      running(running),
      flushes(
          environment.Clock, [this](const Context& ctx) { Run(ctx); }, parent) {}

bool AggrGroup::Insert(types::Fingerprint fingerprint, const types::AlertPtr& alert) {
  alerts.Set(fingerprint, alert);
  const Duration wait = route.Options().GroupWait;
  const bool hasWaited = alert->StartsAt + wait < environment.Clock.Now();
  const Instant first = tasks::SaturatingAdd(environment.Clock.Monotonic(), hasWaited ? 0s : wait);
  const std::lock_guard lock(mutex);
  if (hasFlushed || first >= due) {
    return false;
  }
  due = first;
  return true;
}

void AggrGroup::AwaitFirstFlush() {
  const std::lock_guard lock(mutex);
  if (!hasFlushed) {
    flushes.WakeAt(due);
  }
}

void AggrGroup::AwaitFlush(Duration delay) {
  due = tasks::SaturatingAdd(environment.Clock.Monotonic(), delay);
  flushes.WakeAt(due);
}

void AggrGroup::Run(const Context& ctx) {
  const RunningFlushes::Flush flush = running.Begin();
  if (!flush) {
    return;
  }
  const RouteOpts& options = route.Options();
  {
    const std::lock_guard lock(mutex);
    if (environment.Clock.Monotonic() < due) {
      return;  // Woken for a time that has been replaced since.
    }
    hasFlushed = true;
    AwaitFlush(options.GroupInterval);
  }
  const Context patient = ctx.With(notify::Patience, running.Patience());
  const Result<GroupTurns::Turn> turn = environment.Turns.Take(notify::Waiting(patient).Ctx(), options.Receiver, key);
  if (!turn.Ok() || running.Patience().IsDone()) {
    return;  // What this dispatcher knows may be old by now, and the next one is waiting.
  }
  const CancelScope limited = patient.WithTimeout(environment.Timeout(options.GroupInterval));
  Flush(limited.With(notify::Now, environment.Clock.Now())
            .With(notify::GroupKey, key)
            .With(notify::GroupLabels, labels)
            .With(notify::ReceiverName, options.Receiver)
            .With(notify::RepeatInterval, options.RepeatInterval)
            .With(notify::MuteTimeIntervals, options.MuteTimeIntervals)
            .With(notify::ActiveTimeIntervals, options.ActiveTimeIntervals)
            .With(notify::Latest, [this](const types::AlertPtr& alert) {
              const types::AlertPtr latest = alerts.Get(alert->Fingerprint());
              return latest != nullptr ? Told(*latest) : alert;
            }));
}

void AggrGroup::Flush(const Context& ctx) {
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

  types::AlertSlice told;
  for (const types::AlertPtr& alert : held) {
    told.push_back(Told(*alert));
  }
  if (const auto outcome = environment.Pipeline.Exec(ctx, logger, std::move(told)); !outcome.Ok()) {
    const bool wasStopped = ctx.Check().Is(ErrCanceled) || running.Patience().IsDone();
    logger.Log(wasStopped ? logging::Level::Debug : logging::Level::Error, "Notify for alerts failed", "num_alerts",
               held.size(), "err", outcome.Err());
    return;
  }
  for (const types::AlertPtr& alert : held) {
    if (alert->ResolvedAt(now)) {
      alerts.Delete(alert->Fingerprint(), alert);
    }
  }
}

types::AlertPtr AggrGroup::Told(const types::Alert& alert) const {
  const auto copy = std::make_shared<types::Alert>(alert);
  // An end that lies ahead is only assumed, so nobody is told of it.
  if (!copy->ResolvedAt(environment.Clock.Now())) {
    copy->EndsAt = {};
  }
  return copy;
}

}  // namespace lumeris::alertmanager::dispatch
