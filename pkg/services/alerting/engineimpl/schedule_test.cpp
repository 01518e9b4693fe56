/*
 * Plays ticks second by second against a `Schedule` and checks when which job is handed out, and
 * what state its rule is in. `Rules` and `Tick` supply made-up rules and a clock that agrees with
 * the tick; `DueAt` collects the seconds for one rule. The last two tests need no schedule and
 * call `Job` directly, in the orders in which evaluating and reading can overlap.
 */
#include "pkg/services/alerting/engineimpl/schedule.h"

#include "base/testkit/expect.h"

namespace lumeris::alerting {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Ids count up from 1 in the order of the list, so the id also tells the offset: rule `id` is at
// index `id - 1`.
std::vector<Rule> Rules(int64_t count, int64_t frequency, const models::AlertStateType& state = models::AlertStateOK) {
  std::vector<Rule> rules;
  for (int64_t id = 1; id <= count; ++id) {
    rules.push_back({.ID = id, .Frequency = frequency, .State = state});
  }
  return rules;
}

std::vector<std::shared_ptr<Job>> Tick(Schedule& schedule, int64_t second) {
  return schedule.Tick(Time::FromUnix(second), Time::FromUnix(second));
}

/// The seconds up to `end` at which the rule is due.
std::vector<int64_t> DueAt(Schedule& schedule, int64_t id, int64_t end) {
  // Starts at 0 on each call, which for a schedule already in use sets the clock back. That counts
  // as one second passed.
  std::vector<int64_t> seconds;
  for (int64_t second = 0; second <= end; ++second) {
    for (const std::shared_ptr<Job>& job : Tick(schedule, second)) {
      if (job->Rule()->ID == id) {
        seconds.push_back(second);
      }
    }
  }
  return seconds;
}

TEST(Schedule, SpreadsTheRulesOverTheirInterval) {
  // Number of rules, their frequency, the least interval, the id looked at, and when it is due. Of
  // 100 rules over 10 seconds the last has the offset 99 * 100 / 1000 = 9. Due at 0, 10 and 20, it
  // is handed out at 9, 18 and 27.
  const std::tuple<int64_t, int64_t, int64_t, int64_t, std::vector<int64_t>> cases[] = {
      {1, 10, 1, 1, {1, 11, 21, 31}},                       // One second after it is due.
      {3, 30, 1, 1, {1, 31}},         {3, 30, 1, 3, {20}},  // Waits for a multiple of 20: the first is 20, the next 40.
      {100, 10, 1, 100, {9, 18, 27}}, {1, 10, 30, 1, {1, 31}},  // No more often than allowed.
  };
  for (const auto& [count, frequency, minInterval, id, expected] : cases) {
    Schedule schedule(minInterval);
    schedule.Update(Rules(count, frequency));
    EXPECT_EQ(DueAt(schedule, id, 35), expected) << count << " rules, " << id;
  }
}

TEST(Schedule, MissesNothingWhenTheClockIsSetForward) {
  Schedule schedule(1);
  schedule.Update(Rules(1, 3600));
  EXPECT_THAT(Tick(schedule, 3590), IsEmpty());
  // No tick fell on 3600, but 3600 seconds have passed and 7190 % 3600 = 3590 is less than that.
  // The job now waits, and goes out a second later.
  EXPECT_THAT(Tick(schedule, 7190), IsEmpty());
  EXPECT_EQ(Tick(schedule, 7191).size(), 1U);
}

TEST(Schedule, PassesOverWhatRunsOrIsPaused) {
  Schedule schedule(1);
  schedule.Update(Rules(2, 1));
  // The first tick only notes that both are due. Half a second apart, both offsets round down to 0
  // and are raised to 1, so both go out with the second tick.
  EXPECT_THAT(Tick(schedule, 1), IsEmpty());
  const std::vector<std::shared_ptr<Job>> due = Tick(schedule, 2);
  ASSERT_EQ(due.size(), 2U);

  due[0]->SetRunning(true);
  // Rule 1 stays and rule 2 goes. The first job in `due` is that of rule 1, as places are sorted
  // by id.
  schedule.Update(Rules(1, 1));
  EXPECT_THAT(DueAt(schedule, 1, 5), IsEmpty()) << "it is the same job, which still runs";
  EXPECT_THAT(DueAt(schedule, 2, 5), IsEmpty()) << "it is gone";
  due[0]->SetRunning(false);
  // Noting and handing out take a tick each, so a rule with an interval of one second gets every
  // other one.
  EXPECT_THAT(DueAt(schedule, 1, 3), ElementsAre(1, 3));

  schedule.Update(Rules(1, 1, models::AlertStatePaused));
  EXPECT_THAT(DueAt(schedule, 1, 5), IsEmpty());
}

TEST(Schedule, APendingRuleDoesNotWaitForAClockThatIsPutRight) {
  const Time now = Time::FromUnix(1'000'000);
  // All relative to `now`: the time stored with the rule, the one expected in the job, and how far
  // the ticks lag behind. An hour ahead is pulled back, while 30 seconds are within the tolerance.
  // In the last case the change would seem 30 minutes ahead if it were compared with the tick
  // instead of the clock.
  const struct {
    Duration Noted, Counted, Overdue;
  } cases[] = {{1h, 0s}, {30s, 30s}, {-2min, -2min}, {0s, 0s, 30min}};
  for (const auto& [noted, counted, overdue] : cases) {
    std::vector<Rule> rules = Rules(1, 10, models::AlertStatePending);
    rules[0].LastStateChange = now + noted;
    Schedule schedule(1);
    for (int second = 0; second < 30; ++second) {
      // Hands in the stored time again, still an hour ahead in the first case, to show that an
      // update doesn't bring it back.
      if (second % 10 == 0) {
        schedule.Update(rules);
      }
      const Time clock = now + second * 1s;
      for (const std::shared_ptr<Job>& job : schedule.Tick(clock - overdue, clock)) {
        EXPECT_EQ(job->Rule()->LastStateChange, now + counted);
      }
    }
  }
}

TEST(Schedule, WhatFiresIsKnownUntilTheAlertEnds) {
  const Rule firing{.State = models::AlertStateAlerting};
  Job job(firing);
  job.Finish(job.Rule(), firing, {{.Metric = "a"}});
  job.Finish(job.Rule(), firing, {});  // The evaluation failed, and kept the state.
  EXPECT_EQ(job.LastMatches().size(), 1U);
  job.Finish(job.Rule(), {.State = models::AlertStateOK}, {});
  EXPECT_THAT(job.LastMatches(), IsEmpty());
}

TEST(Schedule, TheNewestStateOfARuleStays) {
  // The names differ because an evaluation fills in its own copy. The job must keep the
  // placeholder, or the next evaluation would have nothing to fill in.
  const Rule before{.Name = "${host}", .State = models::AlertStateOK, .StateChanges = 3};
  const Rule firing{.Name = "a, b", .State = models::AlertStateAlerting, .StateChanges = 4};
  const struct {
    std::string_view Case;
    Rule Read;
    Rule Evaluated;
    std::string_view State;
  } cases[] = {
      {"read before the change was stored", before, firing, "alerting"},
      {"paused since", {.Name = "${host}", .State = models::AlertStatePaused, .StateChanges = 3}, firing, "paused"},
      {"ended by another server", {.Name = "${host}", .State = models::AlertStateOK, .StateChanges = 5}, firing, "ok"},
      {"changed by another server alone",
       {.Name = "${host}", .State = models::AlertStateAlerting, .StateChanges = 4},
       before,
       "alerting"},
  };
  // The same read comes once during the evaluation and once after it, and both orders must end in
  // the same state.
  for (const auto& given : cases) {
    Job readMeanwhile(before);
    const std::shared_ptr<const Rule> evaluated = readMeanwhile.Rule();
    readMeanwhile.SetRule(given.Read);
    readMeanwhile.Finish(evaluated, given.Evaluated, {});
    Job readAfterwards(before);
    readAfterwards.Finish(readAfterwards.Rule(), given.Evaluated, {});
    readAfterwards.SetRule(given.Read);
    for (const Job* job : {&readMeanwhile, &readAfterwards}) {
      EXPECT_EQ(job->Rule()->State.String(), given.State) << given.Case;
      EXPECT_EQ(job->Rule()->Name, "${host}") << given.Case;
    }
  }
}

}  // namespace
}  // namespace lumeris::alerting
