#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "pkg/services/alerting/eval_context.h"

namespace lumeris::alerting {

/// A rule with its place in the schedule. Safe to use from any thread.
class Job {
 public:
  explicit Job(alerting::Rule rule) { SetRule(std::move(rule)); }

  /// As it was last read, but in the state that the last evaluation has left it in if that is newer.
  std::shared_ptr<const alerting::Rule> Rule() const;
  void SetRule(alerting::Rule read);

  /// A change of state that was noted well after now, by a clock that has been put right since, counts from now on.
  void FollowClock(const Time& now);

  /// While it runs, it isn't due.
  bool GetRunning() const;
  void SetRunning(bool isRunning);

  /// The series that fired in the last evaluation, if that left the rule alerting.
  std::vector<EvalMatch> LastMatches() const;

  /// Marks the job as no longer running. Takes over the state to which the evaluation has changed the rule, unless the
  /// rule was read anew since and is paused by now, or changed by another server.
  void Finish(const std::shared_ptr<const alerting::Rule>& evaluated, const alerting::Rule& after,
              std::vector<EvalMatch> matches);

 private:
  mutable std::mutex mutex;
  std::shared_ptr<const alerting::Rule> rule;
  std::vector<EvalMatch> lastMatches;
  bool running = false;
};

/// When which rule is evaluated. Those that are due together are spread over their interval. For one task at a time.
class Schedule {
 public:
  /// Rules are evaluated no more often than this.
  explicit Schedule(int64_t minIntervalSeconds) : minIntervalSeconds(minIntervalSeconds) {}

  /// Replaces all rules. The jobs of those that stay are the same ones.
  void Update(std::vector<Rule> rules);

  /// The jobs that are due and neither paused nor running. An overdue tick lags behind the clock, which says `now`.
  std::vector<std::shared_ptr<Job>> Tick(const Time& tick, const Time& now);

 private:
  struct Place {
    std::shared_ptr<alerting::Job> Job;
    int64_t Offset = 1;  ///< A job that is due waits for a second that is a multiple of this.
    bool OffsetWait = false;
  };

  const int64_t minIntervalSeconds;
  std::map<int64_t, Place> places;
  int64_t lastSecond = std::numeric_limits<int64_t>::max();  ///< That has ticked: none yet.
};

}  // namespace lumeris::alerting
