#include "pkg/services/ngalert/schedule/alerts.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/url/url.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/image.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/setting/alerting.h"

namespace lumeris::ngalert::schedule {
namespace {

using alertmanager::models::LabelSet;
using alertmanager::models::PostableAlert;
using state::State;
using state::StatePtr;
using testing::ElementsAre;
using testing::Pair;
using testing::SizeIs;

class AlertsTest : public testing::Test, public state::Manager {
 protected:
  std::vector<StatePtr> GetAll(int64_t) const override { errors::Fail("not asked for"); }
  std::vector<StatePtr> GetStatesForRuleUID(int64_t, std::string_view) const override { errors::Fail("not asked for"); }
  std::map<int64_t, std::vector<state::RestoredRule>> Warm(const Context&) override { errors::Fail("not asked for"); }
  bool ProcessEvalResults(const Context&, const Time&, const state::PreparedRule&, const eval::Results&,
                          const SendStates&) override {
    errors::Fail("not asked for");
  }
  bool FollowOthers(const Context&, const Time&, const state::PreparedRule&, const SendStates&) override {
    errors::Fail("not asked for");
  }
  std::vector<StatePtr> ResetStateByRuleUID(const Context&, const models::AlertRuleKey&) override {
    errors::Fail("not asked for");
  }
  void SaveUnsaved(const Context&) override {}
  void Put(const std::vector<StatePtr>& states) override { noted = states; }

  /// The alert of a state that must be sent.
  PostableAlert Convert(State state, const url::URL* appURL = nullptr) {
    return Send({std::make_shared<const State>(std::move(state))}, appURL).at(0);
  }

  std::vector<PostableAlert> Send(const std::vector<StatePtr>& states, const url::URL* appURL = nullptr) {
    return FromAlertStateToPostableAlerts(states, 2min, *this, appURL, clock).PostableAlerts;
  }

  testkit::ManualClock clock;
  std::vector<StatePtr> noted;
};

TEST_F(AlertsTest, SayWhatTheStateIs) {
  State state{.OrgID = 1,
              .State = eval::State::Alerting,
              .StateReason = "NoData",
              .Image = std::make_shared<const models::Image>(models::Image{.Token = "t"}),
              .Annotations = {{"summary", "s"}, {"__value_string__", "own"}},
              .Labels = {{"alertname", "Load"}, {"host", "a"}},
              .StartsAt = clock.Now() - 1min,
              .EndsAt = clock.Now() + 90s,
              .LastEvaluationString = "[ var='B' ]"};
  const PostableAlert alert = Convert(state);
  EXPECT_THAT(alert.Annotations, ElementsAre(Pair("__alertImageToken__", "t"), Pair("__orgId__", "1"),
                                             Pair("__value_string__", "[ var='B' ]"), Pair("summary", "s"),
                                             Pair("zephrin_state_reason", "NoData")));
  EXPECT_EQ(alert.Alert.Labels, (LabelSet{{"alertname", "Load"}, {"host", "a"}}));
  EXPECT_EQ(alert.StartsAt, state.StartsAt);
  EXPECT_EQ(alert.EndsAt, clock.Now() + 2min);

  state.State = eval::State::NoData;
  EXPECT_EQ(Convert(state).Alert.Labels,
            (LabelSet{{"alertname", "DatasourceNoData"}, {"host", "a"}, {"rulename", "Load"}}));
  EXPECT_EQ(Convert({.State = eval::State::Error}).Alert.Labels, (LabelSet{{"alertname", "DatasourceError"}}));
  EXPECT_THAT(Convert({.State = eval::State::Error}).Annotations, testing::IsEmpty());
  state.Annotations["__alertImageToken__"] = "of somebody else's picture";
  EXPECT_THAT(Convert(state).Annotations, testing::Contains(Pair("__alertImageToken__", "t")));
  state.Image = nullptr;
  EXPECT_FALSE(Convert(state).Annotations.contains("__alertImageToken__"));
}

TEST_F(AlertsTest, LinkToTheirRules) {
  const State state{.State = eval::State::Alerting, .Labels = {{"__alert_rule_uid__", "abc"}}};
  EXPECT_EQ(Convert(state).Alert.GeneratorURL, "");
  const url::URL root = MUST(url::Parse("http://example.org/"));
  EXPECT_EQ(Convert(state, &root).Alert.GeneratorURL, "http://example.org/alerting/zephrin/abc/view");
  EXPECT_EQ(Convert({.State = eval::State::Alerting}, &root).Alert.GeneratorURL, "http://example.org/");
  const url::URL below = MUST(url::Parse("http://example.org/monitor/"));
  EXPECT_EQ(Convert(state, &below).Alert.GeneratorURL, "http://example.org/monitor/alerting/zephrin/abc/view");
}

TEST_F(AlertsTest, AreSentWhenTheyAreDue) {
  const auto make = [&](std::string id, eval::State state, Duration sentAgo, bool resolved = false) {
    return std::make_shared<const State>(
        State{.CacheID = std::move(id), .State = state, .Resolved = resolved, .LastSentAt = clock.Now() - sentAgo});
  };
  State vanished = *make("vanished", eval::State::Normal, 1h, true);
  vanished.StateReason = state::ReasonMissingSeries;
  const std::vector<StatePtr> states{
      make("recent", eval::State::Alerting, 10s),   make("pending", eval::State::Pending, 1h),
      make("ended", eval::State::Normal, 1h, true), make("due", eval::State::Alerting, 30s),
      make("ahead", eval::State::Alerting, -1h),    std::make_shared<const State>(vanished)};
  clock.Advance(1s);
  EXPECT_THAT(Send(states), SizeIs(4));
  std::string sent;
  for (const StatePtr& state : noted) {
    sent += state->CacheID + " ";
    EXPECT_EQ(state->LastSentAt, clock.Now());
  }
  EXPECT_EQ(sent, "ended due ahead ");
}

TEST_F(AlertsTest, BeginAndEndInTimeWhenTheClockWasSetBack) {
  const Time ahead = clock.Now() + 1h;
  const PostableAlert fires = Convert({.State = eval::State::Alerting, .StartsAt = ahead, .EndsAt = ahead + 90s});
  EXPECT_EQ(fires.StartsAt, clock.Now());
  const PostableAlert resolved = Convert({.Resolved = true, .StartsAt = ahead, .EndsAt = ahead});
  EXPECT_EQ(resolved.EndsAt, clock.Now());
  EXPECT_LE(resolved.StartsAt, resolved.EndsAt);
}

TEST_F(AlertsTest, AreRestoredUnderTheNamesOfTheirNotifications) {
  const auto alertsOf = [&](eval::State current, const std::vector<LabelSet>& notified) {
    models::AlertRule rule{.Data = {{.RefID = "A", .DatasourceUID = "a"}, {.RefID = "B", .DatasourceUID = "b"}}};
    rule.IntervalSeconds = 60;
    const State state{.State = current,
                      .Labels = {{"alertname", "Load"}},
                      .StartsAt = clock.Now() - 1h,
                      .EndsAt = clock.Now() + 1min,
                      .LastEvaluationTime = clock.Now() - 2min};
    const std::vector rules{state::RestoredRule{std::make_shared<const models::AlertRule>(std::move(rule)),
                                                {std::make_shared<const State>(state)}}};
    const auto isNotified = [&](const LabelSet& labels) { return std::ranges::count(notified, labels) > 0; };
    std::vector<std::string> lines;
    for (const PostableAlert& alert :
         FromRestoredStates(rules, isNotified, {.MinInterval = 2min, .EvaluationTimeout = 30s}, nullptr, clock)
             .PostableAlerts) {
      lines.push_back(text::Format("%s %v", *alert.Alert.Labels, alert.EndsAt - clock.Now()));
      EXPECT_EQ(alert.StartsAt, clock.Now() - 1h);
    }
    return lines;
  };
  const LabelSet own{{"alertname", "Load"}};
  const LabelSet noData{{"alertname", "DatasourceNoData"}, {"rulename", "Load"}};
  const LabelSet error{{"alertname", "DatasourceError"}, {"rulename", "Load"}};
  LabelSet errorOfB = error;
  errorOfB.insert({{"ref_id", "B"}, {"datasource_uid", "b"}});
  const std::string fires = " 6m30s";
  const std::string resolved = " -2m0s";

  for (const eval::State state : {eval::State::Normal, eval::State::Pending, eval::State::NoData, eval::State::Error}) {
    EXPECT_THAT(alertsOf(state, {}), testing::IsEmpty());
    EXPECT_THAT(alertsOf(state, {own}), ElementsAre(own.String() + (state == eval::State::NoData ? fires : resolved)));
  }
  EXPECT_THAT(alertsOf(eval::State::Alerting, {}), ElementsAre(own.String() + fires));
  EXPECT_THAT(alertsOf(eval::State::Alerting, {own, noData}),
              ElementsAre(own.String() + fires, noData.String() + resolved));
  EXPECT_THAT(alertsOf(eval::State::NoData, {noData, error}),
              ElementsAre(noData.String() + fires, error.String() + resolved));
  EXPECT_THAT(alertsOf(eval::State::Error, {error}), ElementsAre(error.String() + fires));
  EXPECT_THAT(alertsOf(eval::State::Error, {errorOfB}), ElementsAre(errorOfB.String() + fires));
  EXPECT_THAT(alertsOf(eval::State::Normal, {errorOfB}), ElementsAre(errorOfB.String() + resolved));
}

TEST_F(AlertsTest, AreResolvedWithTheirRule) {
  std::vector<StatePtr> states;
  for (const eval::State state :
       {eval::State::Alerting, eval::State::Pending, eval::State::NoData, eval::State::Normal, eval::State::Error}) {
    states.push_back(std::make_shared<const State>(State{.State = state, .EndsAt = clock.Now() + 90s}));
  }
  const definitions::PostableAlerts stopped = FromAlertsStateToStoppedAlert(states, nullptr, clock);
  ASSERT_THAT(stopped.PostableAlerts, SizeIs(3));
  for (const PostableAlert& alert : stopped.PostableAlerts) {
    EXPECT_EQ(alert.EndsAt, clock.Now());
  }
  EXPECT_EQ(stopped.PostableAlerts[1].Alert.Labels->Get("alertname"), "DatasourceNoData");
}

}  // namespace
}  // namespace lumeris::ngalert::schedule
