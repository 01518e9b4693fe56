/*
 * Checks a silencer against a real store of silences, a marker and a manual clock. The tests add
 * or end silences, move the clock, call `Mutes`, and then read what it has left in the marker, or
 * how often it has queried the store. The last test lets several threads ask while the silence is
 * merged, collected and replaced all the time.
 */
#include "alertmanager/silence/silencer.h"

#include <atomic>

#include "alertmanager/silence/silences.h"
#include "alertmanager/types/marker.h"
#include "base/prom/registry.h"
#include "base/tasks/group.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::silence {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using types::AlertState;

class SilencerTest : public testing::Test {
 protected:
  std::string Add(Duration start, Duration end) {
    return MUST(silences->Set({.Matchers = {{silencepb::MatcherType::EQUAL, "alertname", "a", {}}},
                               .StartsAt = clock.Now() + start,
                               .EndsAt = clock.Now() + end}));
  }

  types::AlertStatus Status() const { return marker.Status(alert.Fingerprint()); }

  // Reads the counter that `Silences::Query` raises. A missing family gives -1, which no expected
  // count equals.
  double Queries() const {
    for (const prom::Family& family : registry.Gather()) {
      if (family.Name == "alertmanager_silences_queries_total") {
        return family.Series.front().Value;
      }
    }
    return -1;
  }

  // The order matters: the marker, the store and the silencer are built from the fields above
  // them.
  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  types::Marker marker{registry};
  const std::unique_ptr<Silences> silences = MUST(Silences::New({.Retention = 1h}, log, registry, clock));
  Silencer silencer{*silences, marker, log, clock};
  const types::LabelSet alert{{"alertname", "a"}};
};

TEST_F(SilencerTest, FollowsSilencesThroughTime) {
  const std::string now = Add(0s, 10min);
  const std::string later = Add(5min, 20min);
  EXPECT_TRUE(silencer.Mutes(alert));
  EXPECT_THAT(Status().SilencedBy, ElementsAre(now));
  EXPECT_THAT(Status().PendingSilences, ElementsAre(later));

  // After 15 minutes the first silence (0 to 10) is over and the second (5 to 20) runs, though the
  // store has not changed.
  clock.Advance(15min);
  EXPECT_TRUE(silencer.Mutes(alert));
  EXPECT_THAT(Status().SilencedBy, ElementsAre(later));
  EXPECT_THAT(Status().PendingSilences, IsEmpty());
  EXPECT_EQ(Status().State, AlertState::Suppressed);

  clock.Advance(10min);
  EXPECT_FALSE(silencer.Mutes(alert));
  EXPECT_EQ(Status().State, AlertState::Active);
}

TEST_F(SilencerTest, SeesEveryChange) {
  EXPECT_FALSE(silencer.Mutes(alert));
  const std::string first = Add(0s, 1h);
  EXPECT_TRUE(silencer.Mutes(alert));
  ASSERT_OK(silences->Expire(first));
  // `Expire` sets the end to the present, and a silence still mutes at the instant of its end.
  clock.Advance(1ns);
  EXPECT_FALSE(silencer.Mutes(alert));
  const std::string second = Add(0s, 1h);
  EXPECT_TRUE(silencer.Mutes(alert));
  EXPECT_THAT(Status().SilencedBy, ElementsAre(second));
}

TEST_F(SilencerTest, QueriesTheSilencesOnlyAfterAChange) {
  EXPECT_FALSE(silencer.Mutes(alert));
  EXPECT_EQ(Queries(), 0);
  EXPECT_EQ(Status().State, AlertState::Unprocessed);

  // The alert that is asked about doesn't match this silence. That answer is remembered too, so
  // the second question costs no query.
  Add(0s, 1h);
  const types::LabelSet other{{"alertname", "b"}};
  EXPECT_FALSE(silencer.Mutes(other));
  EXPECT_EQ(Queries(), 1);
  EXPECT_FALSE(silencer.Mutes(other));
  EXPECT_EQ(Queries(), 1);
}

TEST_F(SilencerTest, MissesNoSilenceThatIsBeingReplaced) {
  std::string id = Add(0s, 1h);
  std::atomic<bool> goesOn = true;
  tasks::Group group;
  for (int i = 0; i < 2; ++i) {
    group.Start([&](const Context&) -> Result<> {
      while (goesOn) {
        EXPECT_TRUE(silencer.Mutes(alert));
      }
      return {};
    });
  }
  group.Start([&](const Context&) -> Result<> {
    while (goesOn) {
      // The main thread may replace the silence between the two calls, so the merge can bring an
      // outdated version.
      TRY(silences->Merge(TRY(silences->MarshalBinary())));
      TRY(silences->GC());
    }
    return {};
  });
  for (int i = 0; i < 500; ++i) {
    clock.Advance(1ns);
    silencepb::Silence edited = *MUST(silences->QueryOne({.IDs = std::vector{id}}));
    edited.Matchers.resize(1);
    // Another matcher forces a replacement instead of a change in place. The alert has no `job`,
    // so it matches in each round.
    edited.Matchers.push_back({silencepb::MatcherType::NOT_EQUAL, "job", std::to_string(i), {}});
    id = MUST(silences->Set(edited));
  }
  goesOn = false;
  ASSERT_OK(group.Wait());
}

}  // namespace
}  // namespace lumeris::alertmanager::silence
