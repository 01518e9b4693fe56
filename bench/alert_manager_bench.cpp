// The core of the alert manager. 100,000 alerts through the provider, 20 routes and their groups take at most 8 times a
// plain loop that hashes the same labels and stores a copy of them. Asking the silencer and the inhibitor about 10,000
// alerts a second time takes at most 1.5 times as long with 1,000 silences as with 10, and with 10,000 sources of one
// rule as with 100. An idle group takes at most 3 KiB. While 5,000 groups wait for other instances the process has at
// most 10 threads, and while their contact point hangs, one for each of the 512 attempts at once beside them.

#include <malloc.h>

#include <cstdio>
#include <thread>

#include "alertmanager/config/config.h"
#include "alertmanager/dispatch/dispatcher.h"
#include "alertmanager/dispatch/route.h"
#include "alertmanager/dispatch/turns.h"
#include "alertmanager/inhibit/inhibitor.h"
#include "alertmanager/notify/integration.h"
#include "alertmanager/notify/sending_stages.h"
#include "alertmanager/provider/alerts.h"
#include "alertmanager/silence/silencer.h"
#include "alertmanager/silence/silences.h"
#include "alertmanager/types/marker.h"
#include "base/crypto/fnv.h"
#include "base/logging/logger.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "bench/lib/timing.h"

namespace lumeris::alertmanager {
namespace {

constexpr int Rounds = 5;
constexpr int Alerts = 100'000;
constexpr int Asked = 10'000;
constexpr int Routes = 20;
constexpr int Waiting = 5000;

class NoLog final : public logging::Logger {
  bool Enabled(logging::Level) const override { return false; }
  void Write(logging::Level, std::string_view, std::span<const text::Arg>) const override {}
};

class Nobody final : public notify::QuickStage {
  Result<Passed> Pass(const Context& ctx, const logging::Logger&, types::AlertSlice) const override {
    return Passed{ctx, {}};
  }
};

/// Hangs until the context of the call ends.
struct Hanging final : notify::Notifier {
  Result<> Notify(const Context& ctx, const types::AlertSlice&) override {
    ++Asked;
    return tasks::WaitForEnd(ctx);
  }
  bool SendResolved() const override { return false; }

  std::atomic<int> Asked = 0;
};

/// What the parts of one alert manager share.
struct Instance {
  NoLog Log;
  prom::Registry Registry;
  types::Marker Marker{Registry};
  tasks::Clock& Clock = tasks::Clock::System();
  provider::Alerts Provider{Marker, 30min, nullptr, Log, Registry, Clock};
};

types::LabelSet LabelsOf(int number) {
  return {{"alertname", "HighLoad"},
          {"cluster", text::Format("cluster-%d", number % 10)},
          {"host", text::Format("host-%d.example.org", number)},
          {"instance", text::Format("10.0.%d.%d:9100", number / 256, number % 256)},
          {"job", "node"},
          {"severity", number % 2 == 0 ? "critical" : "warning"},
          {"team", text::Format("team-%d", number % Routes)},
          {"zone", text::Format("zone-%d", number % 50)}};
}

types::AlertSlice MakeAlerts(int count) {
  const Time now = tasks::Clock::System().Now();
  types::AlertSlice alerts;
  for (int number = 0; number < count; ++number) {
    alerts.push_back(std::make_shared<types::Alert>(
        types::Alert{{.Labels = LabelsOf(number), .StartsAt = now, .EndsAt = now + 1h}, now}));
  }
  return alerts;
}

config::Route ReadRoute(std::string_view yaml) {
  config::Route route;
  MUST(yaml::Unmarshal(yaml, route));
  return route;
}

config::Route RouteForEachTeam() {
  std::string yaml = "receiver: all\ngroup_by: [cluster, zone]\nroutes:\n";
  for (int team = 0; team < Routes; ++team) {
    yaml += text::Format("- {receiver: all, matchers: [team=\"team-%d\"]}\n", team);
  }
  return ReadRoute(yaml);
}

/// Hands the alerts on to the groups of `root`, and calls `done` when all have got there.
template <class Done>
double Dispatch(const types::AlertSlice& alerts, const config::Route& root, const Done& done,
                const notify::Stage& pipeline = Nobody()) {
  Instance instance;
  const dispatch::Route routes(root);
  dispatch::GroupTurns turns;
  dispatch::DispatcherMetrics metrics(instance.Registry, false);
  dispatch::Dispatcher dispatcher({.Alerts = instance.Provider,
                                   .Routes = routes,
                                   .Pipeline = pipeline,
                                   .Timeout = [](Duration interval) { return interval; },
                                   .Limits = {},
                                   .Turns = turns,
                                   .Metrics = metrics,
                                   .Logger = instance.Log,
                                   .Clock = instance.Clock});
  dispatcher.Start();
  const double taken = Milliseconds([&] {
    instance.Provider.Put(alerts);
    while (metrics.ProcessingDuration.Read().Count < alerts.size()) {
      std::this_thread::yield();
    }
  });
  done();
  return taken;
}

/// What a group costs beyond its alert, in KiB.
double OfAnIdleGroup(const types::AlertSlice& alerts) {
  const auto memory = [&](const config::Route& root) {
    const size_t before = mallinfo2().uordblks;
    size_t after = 0;
    Dispatch(alerts, root, [&] { after = mallinfo2().uordblks; });
    return static_cast<double>(after - before) / static_cast<double>(alerts.size()) / 1024;
  };
  return memory(ReadRoute("{receiver: all, group_by: [host]}")) - memory(ReadRoute("{receiver: all}"));
}

/// The threads of the process when 5,000 groups are on their way and `number` has got to `last`.
size_t ThreadsWhile(const notify::Stage& pipeline, const std::atomic<int>& number, int last) {
  size_t threads = 0;
  Dispatch(
      MakeAlerts(Waiting), ReadRoute("{receiver: all, group_by: [host], group_wait: 0s}"),
      [&] {
        while (number < last) {
          std::this_thread::yield();
        }
        tasks::Sleep({}, 12s).Ignore();  // Until idle threads have ended.
        threads = MUST(os::ReadDirectory("/proc/self/task")).size();
      },
      pipeline);
  return threads;
}

size_t ThreadsWhileGroupsWait() {
  std::atomic<int> waiting = 0;
  const auto wait = [&] {
    ++waiting;
    return 1h;
  };
  return ThreadsWhile(*notify::NewWaitStage(wait, tasks::Clock::System()), waiting, Waiting);
}

size_t ThreadsWhileAContactPointHangs() {
  prom::Registry registry;
  notify::Metrics metrics(registry);
  notify::SendTurns sendTurns;
  notify::Integration integration(std::make_unique<Hanging>(), "webhook", 0);
  return ThreadsWhile(*notify::NewRetryStage(integration, "all", metrics, sendTurns, tasks::Clock::System()),
                      static_cast<Hanging&>(*integration.Notifier).Asked, 512);
}

double ByAPlainLoop(const types::AlertSlice& alerts) {
  std::unordered_map<uint64_t, types::LabelSet> stored;
  return Milliseconds([&] {
    for (const types::AlertPtr& alert : alerts) {
      uint64_t hash = crypto::Fnv1aHash64("");
      for (const auto& [name, value] : alert->Labels) {
        hash = crypto::Fnv1aHash64(value, crypto::Fnv1aHash64(name, hash));
      }
      stored.emplace(hash, alert->Labels);
    }
  });
}

/// The milliseconds for asking about 10,000 alerts when nothing has changed since they were last asked about.
double OfAsking(types::Muter& muter) {
  std::vector<types::LabelSet> labels;
  for (int number = 0; number < Asked; ++number) {
    labels.push_back(LabelsOf(number));
  }
  const auto ask = [&] {
    for (const types::LabelSet& alert : labels) {
      muter.Mutes(alert);
    }
  };
  ask();
  return BestMilliseconds(Rounds, ask);
}

double WithSilences(int count) {
  Instance instance;
  const auto silences =
      MUST(silence::Silences::New({.Retention = 1h}, instance.Log, instance.Registry, instance.Clock));
  const Time now = instance.Clock.Now();
  for (int number = 0; number < count; ++number) {
    MUST(silences->Set(
        {.Matchers =
             {{silencepb::MatcherType::EQUAL, "host", text::Format("host-%d.example.org", number * Asked / count), {}}},
         .StartsAt = now,
         .EndsAt = now + 1h}));
  }
  silence::Silencer silencer(*silences, instance.Marker, instance.Log, instance.Clock);
  return OfAsking(silencer);
}

double WithSources(int count) {
  Instance instance;
  std::vector<config::InhibitRule> rules;
  MUST(yaml::Unmarshal("- {source_match: {alertname: Down}, target_match: {severity: warning}, equal: [host]}", rules));
  inhibit::Inhibitor inhibitor(instance.Provider, rules, instance.Marker, instance.Clock);
  const Time now = instance.Clock.Now();
  for (int number = 0; number < count; ++number) {
    types::LabelSet labels{{"alertname", "Down"},
                           {"host", text::Format("host-%d.example.org", number * Asked / count)}};
    instance.Provider.Put({std::make_shared<types::Alert>(
        types::Alert{{.Labels = std::move(labels), .StartsAt = now, .EndsAt = now + 1h}, now})});
  }
  return OfAsking(inhibitor);
}

void Run() {
  const types::AlertSlice alerts = MakeAlerts(Alerts);
  const config::Route root = RouteForEachTeam();
  double whole = 1e9;
  double plain = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    whole = std::min(whole, Dispatch(alerts, root, [] {}));
    plain = std::min(plain, ByAPlainLoop(alerts));
  }
  std::printf("100,000 alerts take %.0f ms, a plain loop %.0f ms: %.1f times as long (at most 8)\n", whole, plain,
              whole / plain);
  std::printf("Silencer, 1,000 silences against 10: %.2f (at most 1.5)\n", WithSilences(1000) / WithSilences(10));
  std::printf("Inhibitor, 10,000 sources against 100: %.2f (at most 1.5)\n", WithSources(10'000) / WithSources(100));
  std::printf("An idle group takes %.1f KiB (at most 3)\n", OfAnIdleGroup(MakeAlerts(Asked)));
  std::printf("Threads while 5,000 groups wait: %zu (at most 10)\n", ThreadsWhileGroupsWait());
  std::printf("Threads while their contact point hangs: %zu (at most 522)\n", ThreadsWhileAContactPointHangs());
}

}  // namespace
}  // namespace lumeris::alertmanager

int main() {
  lumeris::alertmanager::Run();
}
