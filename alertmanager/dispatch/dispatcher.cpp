#include "alertmanager/dispatch/dispatcher.h"

#include <algorithm>
#include <optional>
#include <shared_mutex>
#include <unordered_map>

#include "alertmanager/dispatch/group.h"
#include "alertmanager/dispatch/route.h"
#include "alertmanager/provider/alerts.h"
#include "base/logging/tagged.h"

namespace lumeris::alertmanager::dispatch {
namespace {

constexpr Duration MaintenanceInterval = 30s;

types::LabelSet GroupLabels(const types::Alert& alert, const RouteOpts& options) {
  if (options.GroupByAll) {
    return alert.Labels;
  }
  types::LabelSet labels;
  for (const std::string& name : options.GroupBy) {
    if (const auto label = alert.Labels.find(name); label != alert.Labels.end()) {
      labels.insert(*label);
    }
  }
  return labels;
}

double Seconds(Duration duration) {
  return std::chrono::duration<double>(duration).count();
}

}  // namespace

DispatcherMetrics::DispatcherMetrics(prom::Registry& registry, bool registerLimitMetrics)
    : AggrGroups(registry.Add<prom::Gauge>(
          {.Name = "alertmanager_dispatcher_aggregation_groups", .Help = "Number of active aggregation groups"})),
      ProcessingDuration(
          registry.Add<prom::Summary>({.Name = "alertmanager_dispatcher_alert_processing_duration_seconds",
                                       .Help = "Summary of latencies for the processing of alerts."})),
      AggrGroupLimitReached(std::make_shared<prom::CounterVec>(
          prom::Options{.Name = "alertmanager_dispatcher_aggregation_group_limit_reached_total",
                        .Help = "Number of times when dispatcher failed to create new aggregation group due to limit."},
          std::vector<std::string>())) {
  AggrGroupLimitReached->With({});
  if (registerLimitMetrics) {
    MUST(registry.Register(AggrGroupLimitReached));
  }
}

class Dispatcher::Core {
 public:
  explicit Core(const Environment& given)
      : logger(given.Logger, "component", "dispatcher"),
        environment{given.Alerts, given.Routes,  given.Pipeline, given.Timeout, given.Limits,
                    given.Turns,  given.Metrics, logger,         given.Clock} {}

  ~Core() {
    Stop();
    Finish({});
  }

  void Start() {
    SetCount(0);
    iterator = environment.Alerts.Subscribe();
    loop.emplace(environment.Clock, [this](const Context& ctx) { Run(ctx); });
    loop->WakeOn(*iterator);
  }

  void Close() {
    if (loop) {
      loop->Stop();
    }
    flushes.Close();
  }

  void Finish(const Context& ctx) {
    Close();
    flushes.Wait(ctx);
  }

  void Stop() {
    running.Cancel();
    if (loop) {
      loop->Stop();
      loop.reset();
      iterator.reset();
    }
  }

  AlertGroups Groups(const RouteFilter& routeFilter, const AlertFilter& alertFilter) const {
    // The filters may take their time, and each new alert needs the lock.
    std::unordered_map<const Route*, GroupsOfRoute> known;
    {
      const std::shared_lock lock(mutex);
      known = groupsOfRoutes;
    }
    AlertGroups result;
    for (const auto& [route, groups] : known) {
      if (routeFilter(*route)) {
        for (const auto& [fingerprint, group] : groups) {
          result.Groups.push_back({group->Alerts(), group->Labels(), route->Options().Receiver});
        }
      }
    }
    const Time now = environment.Clock.Now();
    for (AlertGroup& group : result.Groups) {
      std::erase_if(group.Alerts, [&](const types::AlertPtr& alert) { return !alertFilter(*alert, now); });
      std::ranges::sort(group.Alerts, [](const auto& left, const auto& right) { return ComesBefore(*left, *right); });
      for (const types::AlertPtr& alert : group.Alerts) {
        result.Receivers[alert->Fingerprint()].push_back(group.Receiver);
      }
    }
    std::erase_if(result.Groups, [](const AlertGroup& group) { return group.Alerts.empty(); });
    std::ranges::sort(result.Groups, [](const AlertGroup& left, const AlertGroup& right) {
      return left.Labels == right.Labels ? left.Receiver < right.Receiver : left.Labels.ComesBefore(right.Labels);
    });
    for (auto& [fingerprint, receivers] : result.Receivers) {
      std::ranges::sort(receivers);
    }
    return result;
  }

 private:
  using GroupsOfRoute = std::unordered_map<types::Fingerprint, std::shared_ptr<AggrGroup>>;

  void Run(const Context& ctx) {
    for (const auto& [fingerprint, alert] : iterator->Next()) {
      if (ctx.IsDone()) {
        return;
      }
      Process(fingerprint, alert);
    }
    // Flushes wait until all known alerts are in their groups: after a notification of some, the others would be news.
    for (AggrGroup* group : std::exchange(changed, {})) {
      group->RescheduleFlush();
    }
    if (environment.Clock.Monotonic() >= maintenanceDue) {
      RemoveEmptyGroups();
    }
  }

  void Process(types::Fingerprint fingerprint, const types::AlertPtr& alert) {
    if (logger.Enabled(logging::Level::Debug)) {
      logger.Debug("Received alert", "alert", alert->Describe(environment.Clock.Now()));
    }
    const Instant start = environment.Clock.Monotonic();
    for (const Route* route : environment.Routes.Match(alert->Labels)) {
      Process(fingerprint, alert, *route);
    }
    environment.Metrics.ProcessingDuration.Observe(Seconds(environment.Clock.Since(start)));
  }

  void Process(types::Fingerprint fingerprint, const types::AlertPtr& alert, const Route& route) {
    types::LabelSet labels = GroupLabels(*alert, route.Options());
    const types::Fingerprint id = labels.Fingerprint();
    const std::lock_guard lock(mutex);
    GroupsOfRoute& groups = groupsOfRoutes[&route];
    const auto found = groups.find(id);
    if (found != groups.end()) {
      Insert(*found->second, fingerprint, alert);
      return;
    }
    const int limit = environment.Limits.MaxNumberOfAggregationGroups;
    if (limit > 0 && count >= limit) {
      environment.Metrics.AggrGroupLimitReached->With({}).Inc();
      logger.Error("Too many aggregation groups, cannot create new group for alert", "groups", count, "limit", limit,
                   "alert", alert->Name());
      return;
    }
    auto group = std::make_shared<AggrGroup>(environment, route, std::move(labels), flushes);
    Insert(*group, fingerprint, alert);
    groups.emplace(id, std::move(group));
    SetCount(count + 1);
    if (count == 1) {
      AwaitMaintenance();
    }
  }

  void Insert(AggrGroup& group, types::Fingerprint fingerprint, const types::AlertPtr& alert) {
    if (group.Insert(fingerprint, alert)) {
      changed.push_back(&group);
    }
  }

  void RemoveEmptyGroups() {
    const std::lock_guard lock(mutex);
    int left = 0;
    for (auto& [route, groups] : groupsOfRoutes) {
      std::erase_if(groups, [](const auto& entry) { return entry.second->Empty(); });
      left += static_cast<int>(groups.size());
    }
    SetCount(left);
    AwaitMaintenance();
  }

  void SetCount(int groups) {
    count = groups;
    environment.Metrics.AggrGroups.Set(groups);
  }

  /// Without groups there is nothing to maintain.
  void AwaitMaintenance() {
    maintenanceDue = Never;
    if (count > 0) {
      maintenanceDue = environment.Clock.Monotonic() + MaintenanceInterval;
      loop->WakeAt(maintenanceDue);
    }
  }

  const logging::TaggedLogger logger;
  const Environment environment;
  const CancelScope running = Context().WithCancel();
  RunningFlushes flushes{running};
  mutable std::shared_mutex mutex;
  std::unordered_map<const Route*, GroupsOfRoute> groupsOfRoutes;
  std::vector<AggrGroup*> changed;  ///< The groups whose next flush is now due earlier. For the loop.
  int count = 0;
  Instant maintenanceDue = Never;
  std::unique_ptr<provider::AlertIterator> iterator;
  std::optional<tasks::Sleeper> loop;
};

Dispatcher::Dispatcher(const Environment& environment) : core(std::make_unique<Core>(environment)) {}

Dispatcher::~Dispatcher() = default;

void Dispatcher::Start() {
  core->Start();
}

void Dispatcher::Close() {
  core->Close();
}

void Dispatcher::Finish(const Context& ctx) {
  core->Finish(ctx);
}

void Dispatcher::Stop() {
  core->Stop();
}

AlertGroups Dispatcher::Groups(const RouteFilter& routeFilter, const AlertFilter& alertFilter) const {
  return core->Groups(routeFilter, alertFilter);
}

}  // namespace lumeris::alertmanager::dispatch
