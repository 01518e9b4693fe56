/*
 * Pins down the texts, orders and time boundaries that other code relies on, with all times set
 * relative to one fixed `now`. Alerts are built directly as aggregates and passed through listing,
 * conversion and merging. The marker tests use a registry of their own, which is declared first
 * because it must outlive the marker.
 */
#include <algorithm>

#include "alertmanager/types/alert.h"
#include "alertmanager/types/marker.h"
#include "alertmanager/types/multi_error.h"
#include "alertmanager/types/silence_state.h"
#include "base/prom/registry.h"
#include "base/testkit/expect.h"

namespace lumeris::alertmanager::types {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Time At(int minute) {
  return Time::FromUnix(minute * 60).UTC();
}

// Minute 100, so that smaller minutes below lie in the past and greater ones in the future.
const Time now = At(100);

TEST(LabelSet, HasTheFingerprintAndTextThatInstancesCompare) {
  const struct {
    LabelSet Labels;
    std::string Fingerprint;
    std::string Text;
  } cases[] = {
      {{}, "cbf29ce484222325", "{}"},
      {{{"alertname", "test"}}, "1f56cb8f931d1bd4", R"({alertname="test"})"},
      {{{"job", "api"}, {"alertname", "test"}}, "eca8a93e8e09cd95", R"({alertname="test", job="api"})"},
  };
  // The empty set feeds no bytes to the hash, so its fingerprint is the hash's start value. The
  // last case lists "job" first to show that the order of insertion has no effect.
  for (const auto& [labels, fingerprint, text] : cases) {
    EXPECT_EQ(String(labels.Fingerprint()), fingerprint);
    EXPECT_EQ(labels.String(), text);
  }
  // "a0" comes before "a" because whole entries are sorted and '0' is less than '='. The lone byte
  // 0xff is escaped, while the valid two-byte character stays as it is.
  EXPECT_EQ((LabelSet{{"a", "\"\xff\n"}, {"a0", "\xc3\xa4"}}).String(), "{a0=\"\xc3\xa4\", a=\"\\\"\\xff\\n\"}");
}

TEST(Alerts, AreListedByJobThenInstanceThenLabels) {
  // In order.
  const std::vector<LabelSet> sorted{
      {{"job", "a"}, {"z", "1"}, {"instance", "1"}},
      {{"job", "a"}, {"instance", "2"}},
      {{"job", "a"}},
      {{"instance", "1"}, {"job", "b"}},
      {{"x", "1"}},
      {{"b", "1"}, {"c", "1"}},
      {{"a", "1"}, {"c", "1"}},
      {{"a", "1"}, {"c", "2"}},
      {{"a", "2"}, {"b", "1"}},
  };
  std::vector<Alert> alerts;
  for (const LabelSet& labels : sorted) {
    alerts.push_back({{.Labels = labels}});
  }
  // Compares each pair both ways and each alert with itself, so the order must be strict: nothing
  // comes before itself.
  for (size_t left = 0; left < alerts.size(); ++left) {
    for (size_t right = 0; right < alerts.size(); ++right) {
      EXPECT_EQ(ComesBefore(alerts[left], alerts[right]), left < right) << left << " " << right;
    }
  }
}

TEST(Alerts, HaveNoEndInPlainFormBeforeTheyAreResolved) {
  const auto ending = [](const Time& end) {
    return std::make_shared<Alert>(Alert{{.Labels = {{"alertname", "test"}}, .EndsAt = end}, now});
  };
  // No end, an end right now, and an end one nanosecond ahead. Just the second counts as resolved
  // and keeps its end; the third loses the end that it had.
  const std::vector<PlainAlert> plain = Alerts({ending({}), ending(now), ending(now + 1ns)}, now);
  EXPECT_TRUE(plain[0].EndsAt.IsZero());
  EXPECT_EQ(plain[1].EndsAt, now);
  EXPECT_TRUE(plain[2].EndsAt.IsZero());
  EXPECT_EQ(plain[1].Status(now), "resolved");
  EXPECT_EQ(plain[2].Status(now), "firing");
  EXPECT_EQ(plain[1].Describe(now), "test[1f56cb8][resolved]");
  EXPECT_EQ(plain[2].Describe(now), "test[1f56cb8][active]");
}

// The older report came at minute 30 and the younger at 40, but the younger has the earlier start.
// So the merged start of 10 and the later `UpdatedAt` are both checked. In the last case the older
// end of 110 is still ahead at minute 100, so the younger resolution at 90 wins although it is
// earlier.
TEST(Alert, IsMergedFromTwoReports) {
  const Time none;
  const struct {
    std::string Case;
    Time OlderEnd;
    bool OlderTimeout;
    Time YoungerEnd;
    Time MergedEnd;
  } cases[] = {
      {"an assumed end does not end a later report", At(110), true, none, none},
      {"an end that was given does", At(110), false, none, At(110)},
      {"the later end holds", At(105), false, At(110), At(110)},
      {"the later of two resolutions holds", At(95), false, At(90), At(95)},
      {"a resolution ends a firing alert", At(110), false, At(90), At(90)},
  };
  for (const auto& [name, olderEnd, olderTimeout, youngerEnd, mergedEnd] : cases) {
    const Alert older{{.StartsAt = At(20), .EndsAt = olderEnd, .GeneratorURL = "old"}, At(30), olderTimeout};
    const Alert younger{{.StartsAt = At(10), .EndsAt = youngerEnd, .GeneratorURL = "new"}, At(40), false};
    // Merging must give the same result whichever of the two reports it is called on.
    for (const Alert& merged : {older.Merge(younger, now), younger.Merge(older, now)}) {
      EXPECT_EQ(merged.EndsAt, mergedEnd) << name;
      EXPECT_EQ(merged.StartsAt, At(10));
      EXPECT_EQ(merged.UpdatedAt, At(40));
      EXPECT_EQ(merged.GeneratorURL, "new");
    }
  }
}

TEST(Marker, SuppressesWhatIsSilencedOrInhibited) {
  prom::Registry registry;
  Marker marker(registry);
  constexpr Fingerprint alert{1};
  EXPECT_EQ(marker.Status(alert).State, AlertState::Unprocessed);

  // A silence that has not begun is listed but does not suppress.
  marker.SetActiveOrSilenced(alert, 3, {}, {"later"});
  EXPECT_EQ(marker.Status(alert).State, AlertState::Active);
  EXPECT_EQ(marker.Status(alert).SilencesVersion, 3);
  EXPECT_THAT(marker.Status(alert).PendingSilences, ElementsAre("later"));

  // Taking the inhibition back must leave the silence in force.
  marker.SetInhibited(alert, Fingerprint{2});
  marker.SetActiveOrSilenced(alert, 4, {"silence"}, {});
  marker.SetInhibited(alert, {});
  EXPECT_EQ(marker.Status(alert).State, AlertState::Suppressed);
  EXPECT_THAT(marker.Status(alert).SilencedBy, ElementsAre("silence"));

  // Now the other way round: an update without active silences must leave the inhibition in force,
  // until that is taken back too.
  marker.SetInhibited(alert, Fingerprint{2});
  marker.SetActiveOrSilenced(alert, 5, {}, {});
  EXPECT_EQ(marker.Status(alert).State, AlertState::Suppressed);
  marker.SetInhibited(alert, {});
  EXPECT_EQ(marker.Status(alert).State, AlertState::Active);

  // Once forgotten, the alert looks as if it had never been marked.
  marker.Retain([&](Fingerprint known) { return known != alert; });
  EXPECT_EQ(marker.Status(alert).State, AlertState::Unprocessed);
}

TEST(Marker, CountsItsStatesInMetrics) {
  prom::Registry registry;
  // Gathers anew on each call, so it sees the gauges that are registered at that moment.
  const auto marked = [&] {
    std::map<std::string, double> counts;
    for (const prom::Family& family : registry.Gather()) {
      EXPECT_EQ(family.Name, "alertmanager_marked_alerts");
      for (const prom::Series& series : family.Series) {
        counts[series.Labels.at("state")] = series.Value;
      }
    }
    return counts;
  };
  {
    Marker marker(registry);
    // Alert 1 is inhibited by alert 2. The calls without a source still create entries for 2 and
    // 3, which makes the two active ones.
    marker.SetInhibited(Fingerprint{1}, Fingerprint{2});
    marker.SetInhibited(Fingerprint{2}, {});
    marker.SetInhibited(Fingerprint{3}, {});
    EXPECT_EQ(marked(), (std::map<std::string, double>{{"active", 2}, {"suppressed", 1}, {"unprocessed", 0}}));
  }
  // The marker is gone while the registry lives on, so its gauges must have been withdrawn.
  EXPECT_THAT(marked(), IsEmpty());
}

TEST(MultiError, JoinsAllTextsAndKeepsTheErrors) {
  static constexpr errors::Named first{"a"};
  MultiError all;
  EXPECT_OK(all.Outcome());
  all.Add(first);
  // A text with a format verb in it must come out unchanged.
  all.Add(errors::New("100%w"));
  EXPECT_FAILS(all.Outcome(), "a; 100%w");
  EXPECT_TRUE(all.Outcome().Is(first));
}

// Checks both edges: at its start a silence is active, at its end it has expired.
TEST(SilenceState, ExpiresAtTheEnd) {
  EXPECT_EQ(CalcSilenceState(At(101), At(102), now), SilenceState::Pending);
  EXPECT_EQ(CalcSilenceState(now, At(101), now), SilenceState::Active);
  EXPECT_EQ(CalcSilenceState(At(99), now, now), SilenceState::Expired);
}

}  // namespace
}  // namespace lumeris::alertmanager::types
