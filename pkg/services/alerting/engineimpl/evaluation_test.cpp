/*
 * Checks how condition results are joined, how the next state is chosen and how placeholders are
 * filled. The first test runs Evaluate on conditions with fixed results, while the other two set
 * the fields of an EvalContext by hand, so that each step is tested without the one before it. No
 * test reaches a data source or the system clock.
 */
#include "pkg/services/alerting/engineimpl/evaluation.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/validations/oss.h"
#include "pkg/tsdb/legacydata/request_handler.h"

namespace lumeris::alerting {
namespace {

using models::AlertStateType;

// A condition whose result is fixed beforehand. It ignores the services, so a test controls
// exactly what Evaluate gets to join.
struct Known final : Condition {
  explicit Known(Result<ConditionResult> result) : Outcome(std::move(result)) {}

  Result<ConditionResult> Eval(const Context&, EvalContext&, const ConditionServices&) const override {
    return Outcome;
  }

  const Result<ConditionResult> Outcome;
};

// Fills the request handler's place in the services. Known conditions send no queries, so a call
// here means that the test setup no longer holds.
struct NoRequests final : legacydata::RequestHandler {
  Result<legacydata::DataResponse> HandleRequest(const Context&, const datasources::DataSource&,
                                                 const legacydata::DataQuery&) override {
    errors::Fail("not asked for");
  }
};

// Builds a rule with one Known condition for each result, in the same order, and evaluates it. The
// services are locals that end with this call, so callers should look only at the values left in
// the evaluation.
EvalContext EvaluationOf(const std::vector<Result<ConditionResult>>& results) {
  testkit::ManualClock clock;
  datasources::testkit::IdleDataSources dataSources;
  const validations::OSSPluginRequestValidator validator;
  NoRequests requests;
  Rule rule;
  for (const Result<ConditionResult>& result : results) {
    rule.Conditions.push_back(std::make_shared<Known>(result));
  }
  EvalContext evaluation(std::move(rule), clock.Now(), "", nullptr);
  Evaluate({}, evaluation, {dataSources, validator, requests, clock});
  return evaluation;
}

ConditionResult Outcome(bool isFiring, std::string joinedBy, bool hasNoData = false) {
  return {.Firing = isFiring, .NoDataFound = hasNoData, .Operator = std::move(joinedBy)};
}

TEST(Evaluation, JoinsTheConditions) {
  // Each case lists the results, the expected trace and the expected no-data flag. The last one
  // shows that a leading "or" has no effect: a single false stays false. In the third, one
  // condition without data is enough to set the flag for the whole rule.
  const std::tuple<std::vector<Result<ConditionResult>>, const char*, bool> cases[] = {
      {{Outcome(true, "and"), Outcome(false, "and")}, "[true AND false] = false", false},
      {{Outcome(true, "and"), Outcome(false, "or")}, "[true OR false] = true", false},
      {{Outcome(true, "or"), Outcome(false, "and", true), Outcome(true, "or")},
       "[[true AND false] OR true] = true",
       true},
      {{Outcome(false, "or")}, "false = false", false},
  };
  for (const auto& [results, trace, hasNoData] : cases) {
    const EvalContext evaluation = EvaluationOf(results);
    EXPECT_EQ(evaluation.ConditionEvals, trace);
    // The expected verdict is read off the end of the trace, so the cases need no column for it.
    EXPECT_EQ(evaluation.Firing, std::string_view(trace).ends_with("true")) << trace;
    EXPECT_EQ(evaluation.NoDataFound, hasNoData) << trace;
  }
  // The second error must not replace the first, which shows that evaluation stops at "slow".
  const EvalContext failed = EvaluationOf({Outcome(true, "and"), errors::New("slow"), errors::New("never asked")});
  EXPECT_EQ(failed.Error.value().Text(), "slow");
}

TEST(Evaluation, DecidesOnTheNewState) {
  enum Seen { Firing, NoData, Failed, Quiet };
  const Time now = Time::FromUnix(1'000'000);
  // Builds an evaluation from one case and returns the name of the next state. The option goes
  // into both the no-data and the error setting, as at most one of them is read in a case. The
  // state before is given through the rule's State, from which the keep_state cases expect to get
  // it back.
  const auto next = [&](Seen seen, const char* before, Duration pending, Duration since, const char* option) {
    EvalContext evaluation({.LastStateChange = now - since,
                            .For = pending,
                            .NoDataState = models::NoDataOption(option),
                            .ExecutionErrorState = models::ExecutionErrorOption(option),
                            .State = AlertStateType(before)},
                           now, "", nullptr);
    // A failed evaluation is also marked as firing, to prove that the error wins: with keep_state
    // and no wait, "ok" has to stay "ok" rather than become "alerting".
    evaluation.Firing = seen == Firing || seen == Failed;
    evaluation.NoDataFound = seen == NoData;
    evaluation.Error = seen == Failed ? std::optional(errors::New("slow")) : std::nullopt;
    return GetNewState(evaluation, now).String();
  };
  const std::tuple<Seen, const char*, Duration, Duration, const char*, const char*> cases[] = {
      {Quiet, "alerting", 5min, 0s, "", "ok"},         {Firing, "ok", 0s, 0s, "", "alerting"},
      {Firing, "ok", 5min, 6min, "", "pending"},       {Firing, "no_data", 5min, 6min, "", "pending"},
      {Firing, "pending", 5min, 4min, "", "pending"},  {Firing, "pending", 5min, 5min, "", "pending"},
      {Firing, "pending", 5min, 6min, "", "alerting"}, {Firing, "alerting", 5min, 1min, "", "alerting"},
      {NoData, "ok", 5min, 0s, "no_data", "no_data"},  {NoData, "alerting", 5min, 0s, "ok", "ok"},
      {NoData, "ok", 5min, 0s, "alerting", "pending"}, {NoData, "pending", 5min, 0s, "keep_state", "pending"},
      {Failed, "ok", 0s, 0s, "alerting", "alerting"},  {Failed, "ok", 0s, 0s, "keep_state", "ok"},
  };
  for (const auto& [seen, before, pending, since, option, expected] : cases) {
    EXPECT_EQ(next(seen, before, pending, since, option), expected) << seen << " after " << before << " " << option;
  }
}

TEST(Evaluation, FillsPlaceholdersInOnePass) {
  EvalContext evaluation({.Name = "${host} is down", .Message = "Host ${host} at ${site}, ${none} ${"}, {}, "",
                         nullptr);
  // Without series there are no values, so the placeholders survive this call and can still be
  // filled by the next one.
  EvaluateNotificationTemplateFields(evaluation);
  EXPECT_EQ(evaluation.Rule.Name, "${host} is down") << "there are no series";

  // The hosts "1" and "web" are dropped because both stand as words in "web-1", while "we" is only
  // a part of one and is added. The site value contains a placeholder of its own, which has to
  // come out unfilled.
  evaluation.AllMatches = {{.Tags = {{"host", "web-1"}, {"site", "C$data ${host}"}}},
                           {.Tags = {{"host", "b"}}},
                           {.Tags = {{"host", "1"}}},
                           {.Tags = {{"host", "web"}}},
                           {.Tags = {{"host", "we"}}}};
  EvaluateNotificationTemplateFields(evaluation);
  EXPECT_EQ(evaluation.Rule.Name, "web-1, b, we is down");
  EXPECT_EQ(evaluation.Rule.Message, "Host web-1, b, we at C$data ${host}, ${none} ${");

  // The name needs a new placeholder because the call before has used up the old one.
  evaluation.Rule.Name = "${host}";
  evaluation.EvalMatches = {{.Tags = {{"host", "c"}}}};
  EvaluateNotificationTemplateFields(evaluation);
  EXPECT_EQ(evaluation.Rule.Name, "c") << "those that fire go first";
}

}  // namespace
}  // namespace lumeris::alerting
