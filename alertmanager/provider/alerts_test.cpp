/*
 * Exercises an alert store through its public calls, on a clock that moves only when a test moves
 * it. The fixture wires the store to a recording hook, a captured log, a registry and a marker. A
 * test then puts reports and compares what lookups, subscribers, hooks and gauges show afterwards.
 * Collection of resolved alerts runs apart from the test, so its effects must be awaited before
 * they are checked.
 */
#include "alertmanager/provider/alerts.h"

#include "alertmanager/types/marker.h"
#include "base/prom/registry.h"
#include "base/tasks/signal.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::alertmanager::provider {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

/// Refuses alerts with the label "bad", and notes everything.
class Hooks final : public AlertStoreCallback {
 public:
  Result<> PreStore(const types::Alert& alert, bool existing) override {
    Calls.push_back(text::Format("before %s %t", alert.Name(), existing));
    // The error keeps this one alert out; the rest of the same `Put` goes on.
    return alert.Labels.contains("bad") ? Result<>(errors::New("refused")) : Result<>();
  }
  void PostStore(const types::Alert& alert, bool existing) override {
    Calls.push_back(text::Format("after %s %t", alert.Name(), existing));
  }
  void PostDelete(const types::Alert& alert) override {
    Calls.push_back(text::Format("deleted %s", alert.Name()));
    // Set after the call is noted, since a test that has waited for the signal reads `Calls` next.
    Deleted.Set();
  }

  std::vector<std::string> Calls;
  tasks::Signal Deleted;
};

class AlertsTest : public testing::Test {
 protected:
  // The name is the only label, so reports with the same name share a fingerprint and count as one
  // alert. Start and end are offsets from the clock's present time, which also stamps the report.
  types::AlertPtr Report(std::string name, Duration start, Duration end, std::string url = "") const {
    return std::make_shared<types::Alert>(types::Alert{{.Labels = {{"alertname", std::move(name)}},
                                                        .StartsAt = clock.Now() + start,
                                                        .EndsAt = clock.Now() + end,
                                                        .GeneratorURL = std::move(url)},
                                                       clock.Now()});
  }

  // Uses up what the iterator holds: a second call returns only what was put in between.
  static std::vector<std::string> TakeNames(AlertIterator& iterator) {
    std::vector<std::string> names;
    for (const auto& [fingerprint, alert] : iterator.Next()) {
      EXPECT_EQ(fingerprint, alert->Fingerprint());
      names.emplace_back(alert->Name());
    }
    return names;
  }

  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  types::Marker marker{registry};
  Hooks hooks;
  // Declared last, because it is built from the members above and must be destroyed before them.
  // Resolved alerts are collected every 30 minutes of the manual clock.
  Alerts alerts{marker, 30min, &hooks, log, registry, clock};
};

TEST_F(AlertsTest, MergesReportsThatOverlapAndReplacesOthers) {
  const types::AlertPtr first = Report("a", -10min, 10min, "old");
  // The second report lies within the first, so the merged alert spans -10 to 10 minutes, although
  // the newer report ends at 5. The URL comes from the newer one.
  alerts.Put({first, Report("a", -5min, 5min, "new")});
  const types::AlertPtr merged = alerts.Get(first->Fingerprint());
  EXPECT_EQ(merged->GeneratorURL, "new");
  EXPECT_EQ(merged->StartsAt, first->StartsAt);
  EXPECT_EQ(merged->EndsAt, first->EndsAt);

  // Starts at 20 minutes, after the stored end at 10, so nothing is merged and the store holds
  // this very object.
  const types::AlertPtr later = Report("a", 20min, 30min);
  alerts.Put({later});
  EXPECT_EQ(alerts.Get(first->Fingerprint()), later);
  EXPECT_EQ(alerts.Get(types::Fingerprint{1}), nullptr);
  // The second report of the first `Put` already counts as existing, so reports are stored one by
  // one, not as a batch.
  EXPECT_THAT(hooks.Calls, ElementsAre("before a false", "after a false", "before a true", "after a true",
                                       "before a true", "after a true"));
}

TEST_F(AlertsTest, AnAlertThatWasReportedAheadOfTimeCanBeResolved) {
  clock.Adjust(1h);
  // Stamped an hour ahead of the report that follows, and ending 62 minutes after it. Neither may
  // keep the alert firing once its end is reported.
  alerts.Put({Report("a", -2h, 2min)});
  clock.Adjust(-1h);
  const types::AlertPtr end = Report("a", 0s, 0s);
  alerts.Put({end});
  EXPECT_TRUE(alerts.Get(end->Fingerprint())->ResolvedAt(clock.Now()));
}

TEST_F(AlertsTest, KeepsOutWhatAHookRefuses) {
  // Subscribed before the `Put`, so the iterator would also show a refused alert if it were passed
  // on.
  const std::unique_ptr<AlertIterator> iterator = alerts.Subscribe();
  const types::AlertPtr good = Report("good", 0s, 1min);
  alerts.Put({std::make_shared<types::Alert>(types::Alert{{.Labels = {{"bad", "1"}}}}), good});
  EXPECT_THAT(alerts.GetPending(), ElementsAre(good));
  EXPECT_THAT(TakeNames(*iterator), ElementsAre("good"));
  EXPECT_THAT(log.Lines(), ElementsAre("error pre-store callback returned error on set alert component=provider "
                                       "err=refused"));
}

TEST_F(AlertsTest, GivesSubscribersWhatIsThereAndWhatComes) {
  alerts.Put({Report("a", 0s, 1min), Report("b", 0s, 1min)});
  const std::unique_ptr<AlertIterator> iterator = alerts.Subscribe();
  // This "b" does not overlap the stored one and replaces it. The iterator still yields a single
  // "b", as it holds one alert for each fingerprint.
  alerts.Put({Report("c", 0s, 1min), Report("b", 2min, 3min)});
  EXPECT_THAT(TakeNames(*iterator), UnorderedElementsAre("a", "b", "c"));
  EXPECT_THAT(iterator->Next(), IsEmpty());

  const types::AlertPtr latest = Report("b", 4min, 5min);
  // Both reports arrive before the next read, so the subscriber sees just the latest.
  alerts.Put({Report("b", 2min, 3min), latest});
  EXPECT_THAT(iterator->Next(), ElementsAre(testing::Pair(latest->Fingerprint(), latest)));
}

TEST_F(AlertsTest, MarksTheFirstReportSinceARestart) {
  const auto firsts = [](AlertIterator& iterator) {
    std::vector<std::string> names;
    for (const auto& [fingerprint, alert] : iterator.Next()) {
      if (alert->FirstSinceRestart) {
        names.emplace_back(alert->Name());
      }
    }
    return names;
  };
  // One iterator reads after each `Put`, the other only at the end, to show that the mark survives
  // a later report that was put before it was read.
  const std::unique_ptr<AlertIterator> quick = alerts.Subscribe();
  const std::unique_ptr<AlertIterator> slow = alerts.Subscribe();
  types::Alert known = *Report("known", -1min, 1min);
  // An unconfirmed alert is not yet a report, so it must not use up the mark that the real report
  // gets below.
  known.Unconfirmed = true;
  alerts.Put({std::make_shared<types::Alert>(known)});
  EXPECT_THAT(firsts(*quick), IsEmpty());
  const types::AlertSlice reports{Report("known", -1min, 1min), Report("unknown", -1min, 1min),
                                  Report("new", 1s, 1min)};
  alerts.Put(reports);
  EXPECT_THAT(firsts(*quick), UnorderedElementsAre("known", "unknown"));
  alerts.Put(reports);
  EXPECT_THAT(firsts(*quick), IsEmpty());
  EXPECT_THAT(firsts(*slow), UnorderedElementsAre("known", "unknown"));
}

TEST_F(AlertsTest, ForgetsResolvedAlertsAndCountsTheOthers) {
  const types::AlertPtr ending = Report("a", 0s, 1min);
  const types::AlertPtr lasting = Report("b", 0s, 2h);
  alerts.Put({ending, lasting});
  // With nothing that inhibits it, the alert is marked active. The other one has no mark and
  // counts as unprocessed.
  marker.SetInhibited(ending->Fingerprint(), {});
  const auto counted = [&] {
    std::map<std::string, double> counts;
    for (const prom::Family& family : registry.Gather()) {
      for (const prom::Series& series : family.Series) {
        if (family.Name == "alertmanager_alerts") {
          counts[series.Labels.at("state")] = series.Value;
        }
      }
    }
    return counts;
  };
  EXPECT_EQ(counted(), (std::map<std::string, double>{{"active", 1}, {"suppressed", 0}, {"unprocessed", 1}}));
  // "a" ends exactly now and leaves the counts, yet stays in the store until the next collection.
  clock.Advance(1min);
  EXPECT_EQ(counted(), (std::map<std::string, double>{{"active", 0}, {"suppressed", 0}, {"unprocessed", 1}}));
  EXPECT_EQ(alerts.GetPending().size(), 2);

  // Completes the 30 minutes since the store was made, which sets off the first collection.
  clock.Advance(29min);
  ASSERT_OK(hooks.Deleted.Wait({}));
  EXPECT_THAT(alerts.GetPending(), ElementsAre(lasting));
  EXPECT_EQ(hooks.Calls.back(), "deleted a");
  // Polls, as marks may be dropped only after the deletion hook has run.
  const auto awaitMarks = [&](size_t count) { EXPECT_SOON(marker.Count(types::AlertState::Active), count); };
  awaitMarks(0);
  // A group that has yet to notify of the resolved alert asks whether it is muted.
  marker.SetInhibited(ending->Fingerprint(), {});
  // Two marks now exist, but only "b" still has an alert. The next collection must drop the other
  // mark and keep this one.
  marker.SetInhibited(lasting->Fingerprint(), {});
  clock.Advance(30min);
  awaitMarks(1);
  EXPECT_EQ(marker.Status(lasting->Fingerprint()).State, types::AlertState::Active);
}

}  // namespace
}  // namespace lumeris::alertmanager::provider
