/*
 * Decides at each tick which rules to evaluate, and keeps their state right while they are read
 * anew. `Update` gives each rule a place with an offset, and `Tick` first notes that a job is due,
 * then hands it out at a later second that fits the offset. `Tick` doesn't mark jobs as running:
 * that is up to the caller, with `SetRunning`, and `Finish` ends it. A job's rule is never altered
 * in place but replaced under the mutex.
 */
#include "pkg/services/alerting/engineimpl/schedule.h"

#include <algorithm>
#include <utility>

#include "pkg/infra/log/log.h"

namespace lumeris::alerting {
namespace {

const log::Logger& Logger() {
  static const log::Logger logger = log::New("alerting.scheduler");
  return logger;
}

/// By which the clocks of servers may differ.
constexpr Duration ClockTolerance = 1min;

// The three belong together: `StateChanges` tells which of two states is newer, so it must not be
// copied without the state it counts.
void CopyState(const Rule& from, Rule& to) {
  to.State = from.State;
  to.LastStateChange = from.LastStateChange;
  to.StateChanges = from.StateChanges;
}

}  // namespace

// The caller keeps an unchanging snapshot, even if the job gets another rule in the meantime.
std::shared_ptr<const Rule> Job::Rule() const {
  const std::lock_guard lock(mutex);
  return rule;
}

void Job::SetRule(alerting::Rule read) {
  const std::lock_guard lock(mutex);
  // Reading all rules takes a while, in which an evaluation may have ended.
  if (rule && read.State != models::AlertStatePaused && read.StateChanges < rule->StateChanges) {
    // Everything but the state is still taken from what was read. With 3 changes read and 4 known
    // here, the state known here stays.
    CopyState(*rule, read);
  } else if (rule && read.State == rule->State && read.StateChanges == rule->StateChanges) {
    // The stored time may still lie ahead after `FollowClock` has pulled this one back. Without
    // the earlier of the two, each update would undo that.
    read.LastStateChange = std::min(read.LastStateChange, rule->LastStateChange);  // See `FollowClock`.
  }
  rule = std::make_shared<const alerting::Rule>(std::move(read));
}

void Job::FollowClock(const Time& now) {
  const std::lock_guard lock(mutex);
  if (rule->LastStateChange > now + ClockTolerance) {
    alerting::Rule changed = *rule;
    changed.LastStateChange = now;
    rule = std::make_shared<const alerting::Rule>(std::move(changed));
  }
}

bool Job::GetRunning() const {
  const std::lock_guard lock(mutex);
  return running;
}

void Job::SetRunning(bool isRunning) {
  const std::lock_guard lock(mutex);
  running = isRunning;
}

std::vector<EvalMatch> Job::LastMatches() const {
  const std::lock_guard lock(mutex);
  return lastMatches;
}

void Job::Finish(const std::shared_ptr<const alerting::Rule>& evaluated, const alerting::Rule& after,
                 std::vector<EvalMatch> matches) {
  const std::lock_guard lock(mutex);
  running = false;
  if (after.State != models::AlertStateAlerting) {
    lastMatches.clear();
  } else if (!matches.empty()) {  // An evaluation that failed or had no data may have kept the state.
    lastMatches = std::move(matches);
  }
  // Compares with the state the evaluation started from: if it changed nothing, whatever was read
  // meanwhile stays. A result with 4 changes replaces a rule with 3, but not one with 5.
  if (after.State != evaluated->State && rule->State != models::AlertStatePaused &&
      rule->StateChanges <= after.StateChanges) {
    alerting::Rule changed = *rule;
    CopyState(after, changed);
    rule = std::make_shared<const alerting::Rule>(std::move(changed));
  }
}

void Schedule::Update(std::vector<Rule> rules) {
  Logger().Debug("Scheduling update", "ruleCount", rules.size());
  const auto count = static_cast<int64_t>(rules.size());
  std::map<int64_t, Place> updated;
  for (int64_t i = 0; i < count; ++i) {
    Rule& rule = rules[i];
    const int64_t id = rule.ID;
    // In milliseconds, as whole seconds would round short steps to 0. Three rules of 30 seconds
    // get steps of 10000 and the offsets 1, 10 and 20; the 0 of the first is raised to 1, since
    // `Tick` divides by it.
    const int64_t stepMilliseconds = rule.Frequency * 1000 / count;
    // Takes `OffsetWait` along, so a job that was already waiting isn't forgotten by the update.
    // An unknown id gives an empty place.
    Place place = std::move(places[id]);
    place.Offset = std::max<int64_t>(i * stepMilliseconds / 1000, 1);
    if (place.Job) {
      place.Job->SetRule(std::move(rule));
    } else {
      place.Job = std::make_shared<Job>(std::move(rule));
    }
    updated[id] = std::move(place);
  }
  places = std::move(updated);
}

std::vector<std::shared_ptr<Job>> Schedule::Tick(const Time& tick, const Time& now) {
  // Before the first tick `lastSecond` is the largest number there is, so the difference is
  // negative and `passed` becomes 1.
  const int64_t second = tick.Unix();
  // More than 1 when the clock was set far forward, or the rules could not be read for a while. What became due in any
  // of these seconds waits for its place from now on.
  const int64_t passed = std::max<int64_t>(second - std::exchange(lastSecond, second), 1);
  std::vector<std::shared_ptr<Job>> due;
  for (auto& [id, place] : places) {
    place.Job->FollowClock(now);
    const std::shared_ptr<const Rule> rule = place.Job->Rule();
    // What becomes due while a job runs or is paused isn't noted, and so isn't made up for later.
    if (place.Job->GetRunning() || rule->State == models::AlertStatePaused) {
      continue;
    }
    if (place.OffsetWait && second % place.Offset == 0) {
      place.OffsetWait = false;
      Logger().Debug("Scheduler: Putting job on to exec queue", "name", rule->Name, "id", id);
      due.push_back(place.Job);
    } else if (second % std::max({rule->Frequency, minIntervalSeconds, int64_t{1}}) < passed) {
      place.OffsetWait = true;
    }
  }
  return due;
}

}  // namespace lumeris::alerting
