/*
 * Runs the inhibitor against a real store of alerts and a manual clock, so sources end only when a
 * test advances the time or stores them anew. Each test builds an Inhibitor from YAML rules, calls
 * Mutes, and reads from the marker which source was recorded. The Inhibitor is a local of the
 * test, so it is destroyed before the fixture's members that it refers to.
 */
#include "alertmanager/inhibit/inhibitor.h"

#include "alertmanager/config/config.h"
#include "alertmanager/provider/alerts.h"
#include "alertmanager/types/marker.h"
#include "base/prom/registry.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::inhibit {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using types::LabelSet;

class InhibitorTest : public testing::Test {
 protected:
  // With 0s the alert ends at this very instant, which already counts as resolved.
  void Put(LabelSet labels, Duration lasts) {
    const Time now = clock.Now();
    alerts.Put({std::make_shared<types::Alert>(
        types::Alert{{.Labels = std::move(labels), .StartsAt = now, .EndsAt = now + lasts}, now})});
  }

  static std::vector<config::InhibitRule> Rules(std::string_view yaml) {
    std::vector<config::InhibitRule> rules;
    MUST(yaml::Unmarshal(yaml, rules));
    return rules;
  }

  std::vector<std::string> InhibitedBy(const LabelSet& labels) const {
    return marker.Status(labels.Fingerprint()).InhibitedBy;
  }

  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  types::Marker marker{registry};
  provider::Alerts alerts{marker, 30min, nullptr, log, registry, clock};
};

TEST_F(InhibitorTest, MutesTargetsWhileASourceWithEqualLabelsFires) {
  Inhibitor inhibitor(alerts, Rules(R"(
- source_match: {severity: critical}
  target_matchers: [severity=warning]
  equal: [cluster, zone]
)"),
                      marker, clock);
  const LabelSet source{{"severity", "critical"}, {"cluster", "a"}};
  const LabelSet target{{"severity", "warning"}, {"cluster", "a"}};
  EXPECT_FALSE(inhibitor.Mutes(target));
  EXPECT_EQ(marker.Status(target.Fingerprint()).State, types::AlertState::Active);

  Put(source, 10min);
  EXPECT_TRUE(inhibitor.Mutes(target));
  EXPECT_THAT(InhibitedBy(target), ElementsAre(String(source.Fingerprint())));
  EXPECT_FALSE(inhibitor.Mutes({{"severity", "warning"}, {"cluster", "b"}}));
  // The value a stands under zone here, so it must not be taken for the source's cluster.
  EXPECT_FALSE(inhibitor.Mutes({{"severity", "warning"}, {"zone", "a"}}));
  EXPECT_FALSE(inhibitor.Mutes({{"severity", "info"}, {"cluster", "a"}}));

  // Lands exactly on the source's end, from which on it no longer mutes.
  clock.Advance(10min);
  EXPECT_FALSE(inhibitor.Mutes(target));
  EXPECT_THAT(InhibitedBy(target), IsEmpty());

  Put(source, 10min);
  EXPECT_TRUE(inhibitor.Mutes(target));
  // The same labels with an earlier end replace the entry that would have fired for 10 more
  // minutes.
  Put(source, 0s);
  EXPECT_FALSE(inhibitor.Mutes(target));
}

TEST_F(InhibitorTest, LetsNoAlertMuteItselfOrItsLike) {
  Inhibitor inhibitor(alerts, Rules("[{source_matchers: [a=~.+], target_matchers: [b=~.+]}]"), marker, clock);
  const LabelSet both{{"a", "1"}, {"b", "1"}};
  // Without equal labels, all sources of the rule fall into one group. These two are source and
  // target at once, so neither mutes the other, yet they do mute a plain target.
  Put(both, 10min);
  Put({{"a", "2"}, {"b", "2"}}, 20min);
  EXPECT_FALSE(inhibitor.Mutes(both));
  EXPECT_TRUE(inhibitor.Mutes({{"b", "1"}}));

  // A source that is no target mutes even alerts that are both.
  Put({{"a", "1"}}, 5min);
  EXPECT_TRUE(inhibitor.Mutes(both));
  EXPECT_THAT(InhibitedBy(both), ElementsAre(String(LabelSet{{"a", "1"}}.Fingerprint())));
}

TEST_F(InhibitorTest, FindsTheSourceThatStillFiresAmongManyOfSeveralRules) {
  Inhibitor inhibitor(alerts, Rules(R"(
- {source_match: {a: none}, target_match: {b: '1'}}
- {source_match_re: {a: '[0-9]+'}, target_match: {b: '1'}}
)"),
                      marker, clock);
  // Alert i lasts i minutes, except for 17, which lasts an hour. The others have ended by minute
  // 39, so the last call in the loop, at minute 40, has just 17 left to find. The first rule gets
  // no source, so the search has to go on to the second.
  for (int i = 0; i < 40; ++i) {
    Put({{"a", std::to_string(i)}}, i == 17 ? 1h : 1min * i);
  }
  // Long enough for the resolved ones to be forgotten meanwhile.
  for (int minute = 0; minute < 50; minute += 10) {
    ASSERT_TRUE(inhibitor.Mutes({{"b", "1"}}));
    clock.Advance(10min);
  }
  EXPECT_THAT(InhibitedBy({{"b", "1"}}), ElementsAre(String(LabelSet{{"a", "17"}}.Fingerprint())));
  // The loop leaves the clock at minute 50, so this reaches the end of alert 17.
  clock.Advance(10min);
  EXPECT_FALSE(inhibitor.Mutes({{"b", "1"}}));
}

}  // namespace
}  // namespace lumeris::alertmanager::inhibit
