/*
 * Checks how NextState moves an alert from one state to the next, and what State then reports
 * about sending and about its condition's numbers. A table covers pairs of old state and result
 * together with the rule's options and `For`, comparing each outcome as one line of text. The
 * other tests take up first states, resending, failed queries and the kept evaluations. All times
 * are offsets from one fixed Now, so no outcome depends on the real clock.
 */
#include "pkg/services/ngalert/state/stateimpl/next_state.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/nodes.h"

namespace lumeris::ngalert::state {
namespace {

using eval::State::Alerting;
using eval::State::Error;
using eval::State::NoData;
using eval::State::Normal;
using eval::State::Pending;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Start lies exactly five minutes back, to be set against `For`. End is an odd 17s ahead so that
// it can't be mistaken for a newly computed end, which for a one-minute rule is 180s ahead.
const Time Now = Time::FromUnix(1'700'000'000);
const Time Start = Now - 5min;
const Time End = Now + 17s;

// The condition "C" is itself one of the two queries, and "A" is the one that the tests let fail.
// Without an argument `For` is zero, so alerts fire without passing through Pending.
models::AlertRule MinuteRule(Duration waits = 0s) {
  return {.Condition = "C",
          .Data = {{.RefID = "A", .DatasourceUID = "ds"}, {.RefID = "C", .DatasourceUID = "__expr__"}},
          .IntervalSeconds = 60,
          .NoDataState = models::NoDataStateNoData,
          .ExecErrState = models::ExecutionErrorStateError,
          .For = waits};
}

/// "kept" for a time of the state before, "now", or "later" for the end of an alert that goes on.
std::string TimeText(const Time& time) {
  // A time that fits none of the three is printed as it is, so a failed comparison shows the wrong
  // value.
  return time == Start || time == End ? "kept" : time == Now ? "now" : time == Now + 180s ? "later" : time.String();
}

TEST(TransitionsTest, FollowTheTable) {
  // The old state began 5min before Now, so a `For` of 5min is just over, and one second more is
  // just not.
  constexpr Duration Reached = 5min;
  constexpr Duration NotReached = 5min + 1s;
  const std::vector all{Normal, Alerting, Pending, NoData, Error};
  // For example, Pending with an Alerting result and a `For` of 5min gives "Alerting now later":
  // it fires, starts at Now and ends 180s after. With one second more it gives "Pending kept
  // kept".
  struct {
    std::vector<eval::State> From;
    eval::State Result;
    std::string_view Option;
    Duration For;
    std::string_view Next;  ///< State, reason, start, end, and whether it is resolved.
  } const rows[] = {
      {{Normal}, Normal, "", 0s, "Normal kept kept"},
      {{Alerting}, Normal, "", 0s, "Normal now now resolved"},
      {{Pending, NoData, Error}, Normal, "", 0s, "Normal now now"},

      {{Normal, NoData, Error}, Alerting, "", 0s, "Alerting now later"},
      {{Normal, NoData, Error}, Alerting, "", 1s, "Pending now later"},
      {{Pending}, Alerting, "", NotReached, "Pending kept kept"},
      {{Pending}, Alerting, "", Reached, "Alerting now later"},
      {{Alerting}, Alerting, "", NotReached, "Alerting kept later"},

      {{Normal, Alerting, Pending, Error}, NoData, "NoData", NotReached, "NoData kept later"},
      {{NoData}, NoData, "NoData", 0s, "NoData kept later"},
      {all, NoData, "Alerting", NotReached, "Alerting (NoData) kept later"},
      {{Alerting}, NoData, "OK", 0s, "Normal (NoData) kept now resolved"},
      {{Normal, Pending, NoData, Error}, NoData, "OK", 0s, "Normal (NoData) kept later"},
      {{Pending}, NoData, "other", 0s, "Pending (NoData) kept later"},
      {{NoData}, NoData, "other", 0s, "NoData kept later"},

      {{Alerting}, Error, "OK", 0s, "Normal (Error) now now resolved"},
      {{Pending, NoData, Error}, Error, "OK", 0s, "Normal (Error) now now"},
      {{Normal}, Error, "OK", 0s, "Normal (Error) kept kept"},
      {{Alerting, Error}, Error, "Alerting", NotReached, "Alerting (Error) kept later"},
      {{Pending}, Error, "Alerting", NotReached, "Pending (Error) kept kept"},
      {{Pending}, Error, "Alerting", Reached, "Alerting (Error) now later"},
      {{Normal, NoData}, Error, "Alerting", 1s, "Pending (Error) now later"},
      {{Normal, NoData}, Error, "Alerting", 0s, "Alerting (Error) now later"},
      {{Alerting}, Error, "Error", NotReached, "Alerting (Error) kept later"},
      {{Alerting}, Error, "other", NotReached, "Alerting (Error) kept later"},
      {{Error}, Error, "Error", NotReached, "Error kept later"},
      {{Error}, Error, "other", NotReached, "Error kept later"},
      {{Pending}, Error, "Error", NotReached, "Pending (Error) kept kept"},
      {{Pending}, Error, "other", Reached, "Error now later"},
      {{Normal, NoData}, Error, "Error", NotReached, "Error now later"},
  };
  for (const auto& row : rows) {
    for (const eval::State from : row.From) {
      models::AlertRule rule = MinuteRule(row.For);
      // One column serves both options, since NextState reads NoDataState only for a NoData result
      // and ExecErrState only for an Error result.
      rule.NoDataState = models::NoDataState(row.Option);
      rule.ExecErrState = models::ExecutionErrorState(row.Option);
      // The old state carries a reason and is marked resolved, so a row also fails if NextState
      // lets either of them through.
      const State next =
          NextState({.State = from, .StateReason = "old", .Resolved = true, .StartsAt = Start, .EndsAt = End}, rule,
                    {.State = row.Result, .EvaluatedAt = Now});
      EXPECT_EQ(text::Format("%s %s %s%s", InstanceStateAndReason{next.State, next.StateReason},
                             TimeText(next.StartsAt), TimeText(next.EndsAt), next.Resolved ? " resolved" : ""),
                row.Next)
          << text::Format("%s, then %s with %s, waiting %s", from, row.Result, row.Option, row.For);
    }
  }
}

TEST(TransitionsTest, AFirstStateStartsNow) {
  models::AlertRule rule = MinuteRule();
  EXPECT_EQ(NextState({}, rule, {.State = NoData, .EvaluatedAt = Now}).StartsAt, Now);
  // The lifetime is three steps, and a step is the interval but at least 30s: 10s gives 90s, 30s
  // gives 90s, and 31s gives 93s.
  for (const auto& [interval, step] : {std::pair(10, 30s), std::pair(30, 30s), std::pair(31, 31s)}) {
    rule.IntervalSeconds = interval;
    EXPECT_EQ(NextState({}, rule, {.State = Alerting, .EvaluatedAt = Now}).EndsAt, Now + 3 * step);
  }
}

TEST(TransitionsTest, WhatBeginsToFireIsSentAtOnce) {
  const std::tuple<eval::State, eval::State, bool> cases[] = {
      {Normal, Alerting, true}, {NoData, Alerting, true}, {Error, Alerting, true}, {Alerting, Alerting, false},
      {Alerting, NoData, true}, {Alerting, Error, false}, {Normal, Error, true},   {Error, Error, false},
  };
  // The old state was sent at Now, so it is due again only if the change of state clears
  // LastSentAt. Alerting followed by Error stays Alerting under this rule, hence false.
  for (const auto& [from, result, isSent] : cases) {
    const State next =
        NextState({.State = from, .LastSentAt = Now}, MinuteRule(), {.State = result, .EvaluatedAt = Now});
    EXPECT_EQ(next.NeedsSending(Now), isSent) << text::Format("%s, then %s", from, result);
  }
}

TEST(TransitionsTest, AFailedQueryIsNamed) {
  // Wraps the query's error in another one, so the test also shows that the QueryError is found
  // inside the chain.
  const auto fail = [](std::string refID) {
    const lumeris::Error cause = errors::Of(expr::QueryError{std::move(refID), errors::New("down")});
    return eval::Result{.State = Error, .Error = errors::Format("failed: %w", cause), .EvaluatedAt = Now};
  };
  models::AlertRule rule = MinuteRule();
  State state = NextState({.Labels = {{"a", "1"}}}, rule, fail("A"));
  EXPECT_EQ(state.Labels.String(), "a=1, datasource_uid=ds, ref_id=A");
  // The annotation holds the text of the QueryError alone, without the outer "failed: ".
  EXPECT_EQ(state.Annotations.at("Error"), "failed to execute query A: down");

  // No query of the rule is called "gone", so there is nothing to take labels from, but the
  // annotation still tells what failed.
  state = NextState({}, rule, fail("gone"));
  EXPECT_THAT(state.Labels, IsEmpty());
  EXPECT_EQ(state.Annotations.at("Error"), "failed to execute query gone: down");

  // With an unsupported option the query isn't named in the alert; the option shows up in the
  // error's text instead.
  rule.ExecErrState = models::ExecutionErrorState("Keep");
  state = NextState({}, rule, fail("A"));
  EXPECT_THAT(state.Annotations, IsEmpty());
  EXPECT_EQ(state.Error->Text(),
            "cannot map error to a state because option [Keep] is not supported. evaluation error: failed: failed to "
            "execute query A: down");
  // The next result carries no error, and that clears the old one.
  EXPECT_FALSE(NextState(state, rule, {.State = Normal, .EvaluatedAt = Now}).Error);
}

TEST(TransitionsTest, KeepsTheLastEvaluations) {
  // At one evaluation a minute, 5min keeps 5 and 90s is rounded down to 1. 30s holds no whole
  // interval and so keeps ten, and 30 days are capped at ten.
  const std::pair<Duration, size_t> cases[] = {{0s, 10}, {30s, 10}, {90s, 1}, {5min, 5}, {30 * 24h, 10}};
  for (const auto& [waits, count] : cases) {
    const models::AlertRule rule = MinuteRule(waits);
    State state;
    // Twelve evaluations are more than the cap of ten, so each case has to drop some; the last
    // check makes sure that the newest stays.
    for (int i = 1; i <= 12; ++i) {
      state = NextState(std::move(state), rule, {.State = Alerting, .EvaluatedAt = Now + i * 1min});
    }
    ASSERT_THAT(state.Results, SizeIs(count)) << waits;
    EXPECT_EQ(state.Results.back()->EvaluationTime, Now + 12min);
  }
}

TEST(StateTest, ShowsTheNumbersOfItsCondition) {
  const models::AlertRule rule = MinuteRule();
  EXPECT_EQ(State().GetLastEvaluationValuesForCondition(), std::nullopt);
  // The condition is "C", so "C0" and "C1" belong to it and "B" is left out. "C1" has no value,
  // which must come out as NaN rather than be dropped.
  const State state = NextState(
      {}, rule, {.EvaluatedAt = Now, .Values = {{"B", {.Value = 1}}, {"C0", {.Value = 2}}, {"C1", {.Var = "C"}}}});
  const std::map<std::string, double> values = state.GetLastEvaluationValuesForCondition().value();
  EXPECT_THAT(values, ElementsAre(testing::Pair("C0", 2), testing::Pair("C1", testing::IsNan())));
}

TEST(StateTest, IsSentWhenItIsNewAndEverySoOften) {
  const auto sent = [](eval::State state, Duration ago) {
    return State{.State = state, .LastSentAt = Now - ago, .LastEvaluationTime = Now - 18s}.NeedsSending(Now);
  };
  EXPECT_FALSE(sent(Normal, 1h));
  // The extra parentheses keep the macro from splitting its argument at the comma inside the
  // braces.
  EXPECT_TRUE((State{.State = Normal, .Resolved = true}.NeedsSending(Now)));
  EXPECT_FALSE(sent(Pending, 1h));
  // These three are sent again once 30s have passed since the last time, and the limit itself
  // counts: 29s is too early. One that was never sent is due at once.
  for (const eval::State state : {Alerting, NoData, Error}) {
    EXPECT_FALSE(sent(state, 29s));
    EXPECT_TRUE(sent(state, 30s));
    EXPECT_TRUE(State{.State = state}.NeedsSending(Now));
  }
}

}  // namespace
}  // namespace lumeris::ngalert::state
