#include "alertmanager/dispatch/dispatcher.h"

#include "alertmanager/config/config.h"
#include "alertmanager/dispatch/route.h"
#include "alertmanager/dispatch/turns.h"
#include "alertmanager/inhibit/inhibitor.h"
#include "alertmanager/notify/context_values.h"
#include "alertmanager/notify/stage.h"
#include "alertmanager/provider/alerts.h"
#include "alertmanager/types/marker.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::dispatch {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using types::LabelSet;

/// Hands each flush to the test, which says how it ends.
class Pipeline final : public notify::QuickStage {
 public:
  struct Flush {
    Context Ctx;
    types::AlertSlice Alerts;
  };

  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, types::AlertSlice alerts) const override {
    const Context forContactPoints = *ctx.Value(notify::ForContactPoints);
    TRY(flushes.Send(ctx, {forContactPoints, alerts}));
    TRY(TRY(outcomes.Receive(forContactPoints)));
    return Passed{ctx, std::move(alerts)};
  }

  Flush Next() const { return MUST(flushes.Receive({})); }
  /// The flush that is due by now. Waits until the dispatcher has begun it.
  Flush Next(testkit::ManualClock& clock) const {
    for (;;) {
      clock.Advance(0s);
      if (std::optional<Flush> flush = flushes.Poll()) {
        return std::move(*flush);
      }
      std::this_thread::yield();
    }
  }
  void Finish(Result<> outcome = {}) const { MUST(outcomes.Send({}, std::move(outcome))); }

 private:
  mutable tasks::Queue<Flush> flushes{10};
  mutable tasks::Queue<Result<>> outcomes{10};
};

config::Route ReadRoute(std::string_view yaml) {
  config::Route route;
  MUST(yaml::Unmarshal(yaml, route));
  return route;
}

class DispatcherTest : public testing::Test {
 protected:
  std::unique_ptr<Dispatcher> Start(std::string_view route, Limits limits = {}) {
    routes = std::make_unique<Route>(ReadRoute(route));
    auto dispatcher = std::make_unique<Dispatcher>(Dispatcher::Environment{
        alerts, *routes, pipeline, [](Duration interval) { return interval; }, limits, turns, metrics, log, clock});
    dispatcher->Start();
    return dispatcher;
  }

  types::AlertPtr Put(LabelSet labels, Duration start = 0s, Duration end = 1h, bool unconfirmed = false) {
    const Time now = clock.Now();
    auto alert = std::make_shared<types::Alert>(types::Alert{
        {.Labels = std::move(labels), .StartsAt = now + start, .EndsAt = now + end}, now, false, unconfirmed});
    alerts.Put({alert});
    return alert;
  }

  /// Waits until that many groups await their next flush. The provider and the dispatcher have a timer each.
  void AwaitGroups(size_t count) { clock.AwaitTimers(2 + count); }

  /// Waits until the dispatcher has sorted that many reports in all.
  void AwaitReports(size_t count) const { EXPECT_SOON(metrics.ProcessingDuration.Read().Count, testing::Ge(count)); }

  /// Each group with its alerts, and the receivers.
  static std::string List(const Dispatcher& dispatcher) {
    const AlertGroups listed =
        dispatcher.Groups([](const Route&) { return true; }, [](const types::Alert&, const Time&) { return true; });
    std::string text;
    for (const AlertGroup& group : listed.Groups) {
      text += text::Format("%s%s:", group.Receiver, group.Labels);
      for (const types::AlertPtr& alert : group.Alerts) {
        text += text::Format(" %s%v", alert->Name(), listed.Receivers.at(alert->Fingerprint()));
      }
      text += "\n";
    }
    return text;
  }

  static void AwaitList(const Dispatcher& dispatcher, std::string_view text) { EXPECT_SOON(List(dispatcher), text); }

  testkit::ManualClock clock;
  testkit::CapturedLog log;
  prom::Registry registry;
  types::Marker marker{registry};
  provider::Alerts alerts{marker, 30min, nullptr, log, registry, clock};
  DispatcherMetrics metrics{registry, false};
  GroupTurns turns;
  Pipeline pipeline;
  std::unique_ptr<Route> routes;
};

TEST_F(DispatcherTest, FlushesAGroupAfterItsWaitAndThenEveryInterval) {
  const auto dispatcher = Start(R"(
receiver: team
group_by: [job]
repeat_interval: 2h
routes: [{match: {job: api}, mute_time_intervals: [nights], active_time_intervals: [days]}]
)");
  Put({{"job", "api"}, {"instance", "2"}});
  AwaitGroups(1);
  clock.Advance(10s);
  Put({{"job", "api"}, {"instance", "1"}}, 0s, 1min);
  const Time start = clock.Now();
  AwaitList(*dispatcher, "team{job=\"api\"}: [team] [team]\n");
  clock.Advance(20s);

  const Pipeline::Flush first = pipeline.Next();
  EXPECT_EQ(*first.Ctx.Value(notify::Now), start + 20s);
  EXPECT_EQ(*first.Ctx.Value(notify::GroupKey), R"({}/{job="api"}:{job="api"})");
  EXPECT_EQ(*first.Ctx.Value(notify::GroupLabels), (LabelSet{{"job", "api"}}));
  EXPECT_EQ(*first.Ctx.Value(notify::ReceiverName), "team");
  EXPECT_EQ(*first.Ctx.Value(notify::RepeatInterval), 2h);
  EXPECT_THAT(*first.Ctx.Value(notify::MuteTimeIntervals), ElementsAre("nights"));
  EXPECT_THAT(*first.Ctx.Value(notify::ActiveTimeIntervals), ElementsAre("days"));
  ASSERT_EQ(first.Alerts.size(), 2);
  EXPECT_EQ(first.Alerts[0]->Labels.Get("instance"), "1");
  EXPECT_TRUE(first.Alerts[0]->EndsAt.IsZero());

  // However long a flush takes, the next is due an interval after it began.
  clock.Advance(4min);
  pipeline.Finish();
  clock.Advance(1min);
  const Pipeline::Flush second = pipeline.Next();
  EXPECT_EQ(*second.Ctx.Value(notify::Now), start + 20s + 5min);
  EXPECT_FALSE(second.Alerts[0]->EndsAt.IsZero());
  pipeline.Finish();
}

TEST_F(DispatcherTest, FlushesAtOnceIfTheAlertIsOlderThanTheGroupWait) {
  const auto dispatcher = Start("{receiver: team}");
  Put({{"a", "1"}}, -31s);
  AwaitGroups(1);
  clock.Advance(0s);
  EXPECT_EQ(pipeline.Next().Alerts.size(), 1);
  pipeline.Finish();
}

TEST_F(DispatcherTest, FlushesAlertsFromBeforeARestartSooner) {
  const auto dispatcher = Start("{receiver: team, group_by: [job]}");
  size_t reports = 0;
  const auto put = [&](std::string name, bool unconfirmed, Duration end = 2h, Duration start = -1h) {
    Put({{"n", std::move(name)}}, start, end, unconfirmed);
    AwaitReports(++reports);
  };
  const auto expectFlush = [&](Duration after, size_t count) {
    const Time due = clock.Now() + after;
    clock.Advance(after);
    const Pipeline::Flush flush = pipeline.Next(clock);
    EXPECT_EQ(*flush.Ctx.Value(notify::Now), due);
    EXPECT_EQ(flush.Alerts.size(), count);
    pipeline.Finish();
  };
  put("1", true);
  put("2", true);
  put("3", true);
  clock.Advance(1min);
  put("ended", true, 0s);
  expectFlush(0s, 4);
  put("1", false);
  expectFlush(0s, 3);
  put("2", false);
  expectFlush(30s, 3);
  put("unknown", false);
  expectFlush(30s, 4);
  put("1", false);
  put("new", false, 2h, -1min);
  expectFlush(5min, 5);
}

TEST_F(DispatcherTest, FlushesAnUnconfirmedAlertWhenItIsResolved) {
  const auto dispatcher = Start("{receiver: team}");
  Put({}, -1h, 2min, true);
  const Time end = clock.Now() + 2min;
  AwaitGroups(1);
  clock.Advance(1h);
  const Pipeline::Flush flush = pipeline.Next();
  EXPECT_EQ(flush.Alerts.at(0)->EndsAt, end);
  pipeline.Finish();
}

TEST_F(DispatcherTest, DropsAResolvedAlertAfterASuccessfulFlush) {
  const auto dispatcher = Start("{receiver: team, group_by: [job]}");
  Put({{"alertname", "a"}}, 0s, 1s);
  Put({{"alertname", "b"}}, 0s, 1s);
  AwaitGroups(1);
  AwaitList(*dispatcher, "team{}: a[team] b[team]\n");
  clock.Advance(30s);
  EXPECT_EQ(pipeline.Next().Alerts.size(), 2);
  pipeline.Finish(errors::New("refused"));
  AwaitGroups(1);
  clock.Advance(5min);

  EXPECT_EQ(pipeline.Next().Alerts.size(), 2);
  Put({{"alertname", "b"}}, 0s, 1h);
  const types::AlertPtr firesAgain = alerts.Get(LabelSet{{"alertname", "b"}}.Fingerprint());
  EXPECT_SOON(dispatcher
                  ->Groups([](const Route&) { return true; },
                           [&](const types::Alert& alert, const Time&) { return &alert == firesAgain.get(); })
                  .Groups.size(),
              1);
  pipeline.Finish();
  AwaitList(*dispatcher, "team{}: b[team]\n");
  EXPECT_THAT(log.Lines(), testing::Contains("error Notify for alerts failed component=dispatcher num_alerts=2 "
                                             "err=refused"));
}

TEST_F(DispatcherTest, ListsAnAlertInEachOfItsGroups) {
  const auto dispatcher = Start(R"(
receiver: root
routes:
- {receiver: b, match: {x: '1'}, group_by: [x], continue: true}
- {receiver: a, match: {x: '1'}, group_by: [x]}
- {receiver: c, group_by: ['...']}
)");
  Put({{"alertname", "one"}, {"x", "1"}});
  Put({{"alertname", "two"}, {"x", "1"}});
  Put({{"alertname", "three"}});
  AwaitList(*dispatcher,
            "a{x=\"1\"}: one[a b] two[a b]\n"
            "b{x=\"1\"}: one[a b] two[a b]\n"
            "c{alertname=\"three\"}: three[c]\n");

  const AlertGroups some =
      dispatcher->Groups([](const Route& route) { return route.Options().Receiver != "a"; },
                         [](const types::Alert& alert, const Time&) { return alert.Name() == "one"; });
  ASSERT_EQ(some.Groups.size(), 1);
  EXPECT_EQ(some.Groups[0].Receiver, "b");
  EXPECT_EQ(some.Groups[0].Alerts.size(), 1);
}

/// A filter may match a pattern that a user gave, which can take long.
TEST_F(DispatcherTest, SortsNewAlertsWhileAFilterTakesItsTime) {
  const auto dispatcher = Start("{receiver: team, group_by: [n]}");
  Put({{"n", "1"}});
  AwaitList(*dispatcher, "team{n=\"1\"}: [team]\n");
  const AlertGroups listed = dispatcher->Groups(
      [&](const Route&) {
        Put({{"n", "2"}});
        EXPECT_SOON(metrics.AggrGroups.Value(), 2);
        return true;
      },
      [](const types::Alert&, const Time&) { return true; });
  EXPECT_EQ(listed.Groups.size(), 1);
}

/// The groups of both routes have the same key.
TEST_F(DispatcherTest, NotifiesAReceiverWhileAnotherOneHangs) {
  const auto dispatcher = Start(R"(
receiver: root
routes:
- {receiver: hangs, match: {x: '1'}, continue: true}
- {receiver: listens, match: {x: '1'}}
)");
  Put({{"x", "1"}}, -1h);
  AwaitGroups(2);
  clock.Advance(0s);
  const Pipeline::Flush one = pipeline.Next();
  const Pipeline::Flush other = pipeline.Next();
  EXPECT_THAT((std::set{*one.Ctx.Value(notify::ReceiverName), *other.Ctx.Value(notify::ReceiverName)}),
              ElementsAre("hangs", "listens"));
  EXPECT_EQ(*one.Ctx.Value(notify::GroupKey), *other.Ctx.Value(notify::GroupKey));
  pipeline.Finish();
  pipeline.Finish();
}

TEST_F(DispatcherTest, HoldsNoThreadForGroupsThatWait) {
  constexpr size_t all = 2000;
  const Route route(ReadRoute("{receiver: team, group_by: [n]}"));
  const notify::StagePtr wait = notify::NewWaitStage([] { return 15s; }, clock);
  Dispatcher dispatcher({alerts, route, *wait, [](Duration) { return 1h; }, {}, turns, metrics, log, clock});
  dispatcher.Start();
  types::AlertSlice old;
  for (size_t n = 0; n < all; ++n) {
    old.push_back(std::make_shared<types::Alert>(
        types::Alert{{.Labels = {{"n", std::to_string(n)}}, .StartsAt = clock.Now() - 1h}, clock.Now()}));
  }
  alerts.Put(old);
  AwaitGroups(all);
  clock.Advance(0s);
  AwaitGroups(2 * all);  // Each group waits for its next flush, and in the wait stage of this one.
  EXPECT_LT(MUST(os::ReadDirectory("/proc/self/task")).size(), all / 2);
  dispatcher.Finish({});  // Ends all these waits.
}

TEST_F(DispatcherTest, RemovesEmptyGroupsAndMakesNoMoreThanAllowed) {
  const auto dispatcher = Start("{receiver: team, group_by: [job]}", {.MaxNumberOfAggregationGroups = 2});
  Put({{"alertname", "a"}, {"job", "1"}}, 0s, 1s);
  AwaitList(*dispatcher, "team{job=\"1\"}: a[team]\n");
  Put({{"alertname", "b"}, {"job", "2"}});
  AwaitList(*dispatcher, "team{job=\"1\"}: a[team]\nteam{job=\"2\"}: b[team]\n");
  Put({{"alertname", "c"}, {"job", "3"}});
  EXPECT_SOON(metrics.AggrGroupLimitReached->With({}).Value(), 1);
  Put({{"alertname", "d"}, {"job", "2"}});
  AwaitList(*dispatcher, "team{job=\"1\"}: a[team]\nteam{job=\"2\"}: b[team] d[team]\n");
  EXPECT_EQ(metrics.AggrGroups.Value(), 2);
  EXPECT_THAT(log.Lines(), testing::Contains("error Too many aggregation groups, cannot create new group for alert "
                                             "component=dispatcher groups=2 limit=2 alert=c"));

  AwaitGroups(2);
  clock.Advance(30s);
  pipeline.Next();
  pipeline.Next();
  AwaitGroups(2);  // So the dispatcher has looked for empty groups, and found none.
  pipeline.Finish();
  pipeline.Finish();
  AwaitList(*dispatcher, "team{job=\"2\"}: b[team] d[team]\n");
  EXPECT_EQ(metrics.AggrGroups.Value(), 2);
  clock.Advance(30s);
  EXPECT_SOON(metrics.AggrGroups.Value(), 1);
}

TEST_F(DispatcherTest, EndsFlushesWhenItIsStopped) {
  auto dispatcher = Start("{receiver: team}");
  Put({{"alertname", "a"}}, -1h);
  AwaitGroups(1);
  clock.Advance(0s);
  const Pipeline::Flush flush = pipeline.Next();
  dispatcher->Stop();
  EXPECT_TRUE(flush.Ctx.Check().Is(ErrCanceled));
  dispatcher->Stop();
  Put({{"alertname", "b"}});
  EXPECT_EQ(List(*dispatcher), "team{}: a[team]\n");
  dispatcher.reset();
  EXPECT_THAT(log.Lines(), testing::Contains("debug Notify for alerts failed component=dispatcher num_alerts=1 "
                                             "err=context canceled"));
}

TEST_F(DispatcherTest, LetsFlushesEndWhileItFinishes) {
  auto dispatcher = Start("{receiver: team, group_by: [alertname]}");
  Put({{"alertname", "a"}}, -1h);
  AwaitGroups(1);
  clock.Advance(0s);
  const Pipeline::Flush flush = pipeline.Next();
  tasks::Group finishing;
  finishing.Start([&](const Context& ctx) -> Result<> {
    dispatcher->Finish(ctx);
    return ctx.Check();
  });
  pipeline.Finish();
  EXPECT_OK(finishing.Wait());
  EXPECT_TRUE(flush.Ctx.IsDone());
  clock.Advance(1h);
  dispatcher.reset();
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::HasSubstr("failed"))));
}

TEST_F(DispatcherTest, MayBeStoppedWithoutHavingStarted) {
  const Route route{config::Route()};
  Dispatcher dispatcher({alerts, route, pipeline, {}, {}, turns, metrics, log, clock});
  dispatcher.Stop();
}

/// What goes with one configuration.
struct Applied {
  Applied(provider::Alerts& alerts, const std::vector<config::InhibitRule>& rules, types::Marker& marker,
          const Route& route, const notify::StagePtr& last, GroupTurns& turns, DispatcherMetrics& metrics,
          const logging::Logger& logger, tasks::Clock& clock)
      : inhibitor(alerts, rules, marker, clock),
        pipeline(notify::NewMultiStage({notify::NewMuteStage(inhibitor), last})),
        dispatcher({alerts, route, *pipeline, [](Duration) { return 10s; }, {}, turns, metrics, logger, clock}) {
    dispatcher.Start();
  }

  inhibit::Inhibitor inhibitor;
  notify::StagePtr pipeline;
  Dispatcher dispatcher;
};

/// Counts the alerts that reach it, by their severity.
class Sink final : public notify::QuickStage {
 public:
  Result<Passed> Pass(const Context& ctx, const logging::Logger& /*logger*/, types::AlertSlice alerts) const override {
    for (const types::AlertPtr& alert : alerts) {
      (alert->Labels.Get("severity") == "high" ? High : Low).fetch_add(1);
    }
    return Passed{ctx, std::move(alerts)};
  }

  mutable std::atomic<int> High = 0;
  mutable std::atomic<int> Low = 0;
};

/// After a notification of only some alerts, the others would be news, or nobody would learn that they are resolved.
TEST_F(DispatcherTest, BeginsWithAllAlertsOfAGroup) {
  tasks::Clock& real = tasks::Clock::System();
  prom::Registry own;
  provider::Alerts known(marker, 30min, nullptr, log, own, real);
  types::AlertSlice old;
  for (int n = 0; n < 1000; ++n) {
    old.push_back(std::make_shared<types::Alert>(
        types::Alert{{.Labels = {{"n", std::to_string(n)}}, .StartsAt = real.Now() - 1h}, real.Now()}));
  }
  known.Put(old);
  const Route route(ReadRoute("{receiver: team, group_by: [job]}"));
  Dispatcher dispatcher({known, route, pipeline, [](Duration) { return 10s; }, {}, turns, metrics, log, real});
  dispatcher.Start();
  EXPECT_EQ(pipeline.Next().Alerts.size(), old.size());
  pipeline.Finish();
}

/// A new configuration flushes old alerts at once, so its inhibitor must know all of them by then.
TEST_F(DispatcherTest, SendsNothingInhibitedWhileConfigurationsChange) {
  std::vector<config::InhibitRule> rules;
  MUST(yaml::Unmarshal("[{source_match: {severity: high}, target_match: {severity: low}, equal: [n]}]", rules));
  const Route route(ReadRoute("{receiver: team, group_by: [severity, n], group_wait: 0s}"));
  const auto sink = std::make_shared<Sink>();
  tasks::Clock& real = tasks::Clock::System();
  prom::Registry own;
  provider::Alerts posted(marker, 30min, nullptr, log, own, real);

  std::atomic<bool> done = false;
  std::thread posting([&] {
    for (int n = 0; !done; n = (n + 1) % 50) {
      for (const char* severity : {"high", "low"}) {
        const Time now = real.Now();
        posted.Put({std::make_shared<types::Alert>(types::Alert{
            {.Labels = {{"severity", severity}, {"n", std::to_string(n)}}, .StartsAt = now - 1min}, now})});
      }
    }
  });
  tasks::Group leaving;
  for (int i = 0; i < 50; ++i) {
    const int before = sink->High;
    auto applied = std::make_unique<Applied>(posted, rules, marker, route, sink, turns, metrics, log, real);
    EXPECT_SOON(sink->High.load(), testing::Ne(before));
    applied->dispatcher.Stop();
    leaving.Start([old = std::move(applied)](const Context&) { return Result<>(); });
  }
  done = true;
  posting.join();
  EXPECT_OK(leaving.Wait());
  EXPECT_EQ(sink->Low, 0);
}

}  // namespace
}  // namespace lumeris::alertmanager::dispatch
