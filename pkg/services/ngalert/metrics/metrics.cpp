/*
 * Creates the metrics of alerting in a registry that the caller passes in, and keeps references
 * through which other code sets and counts them. `NGAlert` hands one registry to each group, and a
 * group adds its metrics while its members are initialised, so the registry has to outlive the
 * groups. `OrgRegistries` works apart from this and makes a registry for an organisation on
 * demand, behind a mutex.
 */
#include "pkg/services/ngalert/metrics/metrics.h"

namespace lumeris::ngalert::metrics {
namespace {

// Upper bounds in seconds. An evaluation of 75 seconds is above 50, so the first bucket to count
// it is that of 100.
const std::vector<double> EvaluationBuckets{0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10, 25, 50, 100};
const std::vector<double> SchedulerBuckets{0.1, 0.25, 0.5, 1, 2, 5, 10};

// The three parts of the name are joined by underscores, so "alerts" is exposed as
// "zephrin_alerting_alerts". Counters and gauges leave `buckets` empty.
prom::Options OptionsOf(std::string name, std::string help, std::vector<double> buckets = {}) {
  return {.Namespace = "zephrin",
          .Subsystem = "alerting",
          .Name = std::move(name),
          .Help = std::move(help),
          .Buckets = std::move(buckets)};
}

}  // namespace

// The names in braces are a metric's labels, and `With` takes their values in the same order:
// {"1", "CPU"} for {"org", "name"}.
Scheduler::Scheduler(prom::Registry& registry)
    : BehindSeconds(registry.Add<prom::Gauge>(
          OptionsOf("scheduler_behind_seconds", "The total number of seconds the scheduler is behind."))),
      EvalTotal(registry.AddVec<prom::Counter>(
          OptionsOf("rule_evaluations_total", "The total number of rule evaluations."), {"org"})),
      EvalFailures(registry.AddVec<prom::Counter>(
          OptionsOf("rule_evaluation_failures_total", "The total number of rule evaluation failures."), {"org"})),
      EvalDuration(registry.AddVec<prom::Histogram>(
          OptionsOf("rule_evaluation_duration_seconds", "The duration for a rule to execute.", EvaluationBuckets),
          {"org"})),
      SchedulePeriodicDuration(registry.Add<prom::Histogram>(
          OptionsOf("schedule_periodic_duration_seconds", "The time taken to run the scheduler.", SchedulerBuckets))),
      SchedulableAlertRules(registry.Add<prom::Gauge>(
          OptionsOf("schedule_alert_rules",
                    "The number of alert rules that could be considered for evaluation at the next tick."))),
      SchedulableAlertRulesHash(registry.Add<prom::Gauge>(
          OptionsOf("schedule_alert_rules_hash",
                    "A hash of the alert rules that could be considered for evaluation at the next tick."))),
      UpdateSchedulableAlertRulesDuration(registry.Add<prom::Histogram>(
          OptionsOf("schedule_query_alert_rules_duration_seconds",
                    "The time taken to fetch alert rules from the database.", SchedulerBuckets))),
      Ticker(registry),
      EvaluationMissed(registry.AddVec<prom::Counter>(
          OptionsOf("schedule_rule_evaluations_missed_total",
                    "The total number of rule evaluations missed due to a slow rule evaluation."),
          {"org", "name"})) {}

State::State(prom::Registry& registry)
    : GroupRules(registry.AddVec<prom::Gauge>(OptionsOf("rule_group_rules", "The number of rules."), {"org"})),
      AlertState(registry.AddVec<prom::Gauge>(OptionsOf("alerts", "How many alerts by state."), {"state"})) {}

std::shared_ptr<prom::Registry> OrgRegistries::GetOrCreateOrgRegistry(int64_t orgID) {
  // Held until the return, so that two threads asking for a new organisation at once get the same
  // registry.
  const std::lock_guard lock(mutex);
  // For an unknown organisation `[]` inserts a null pointer, and through the reference the
  // assignment below fills that entry of the map.
  std::shared_ptr<prom::Registry>& registry = registries[orgID];
  if (registry == nullptr) {
    registry = std::make_shared<prom::Registry>();
  }
  return registry;
}

// Callers that still hold the pointer keep the old registry alive, while the next request for the
// organisation makes a new one. Removing an unknown organisation does nothing.
void OrgRegistries::RemoveOrgRegistry(int64_t orgID) {
  const std::lock_guard lock(mutex);
  registries.erase(orgID);
}

MultiOrgAlertmanager::MultiOrgAlertmanager(prom::Registry& registry)
    : Registerer(registry),
      ActiveConfigurations(registry.Add<prom::Gauge>(
          OptionsOf("active_configurations", "The number of active Alertmanager configurations."))),
      DiscoveredConfigurations(registry.Add<prom::Gauge>(
          OptionsOf("discovered_configurations",
                    "The number of organizations we've discovered that require an Alertmanager configuration."))) {}

// `Instrument` passes the values by position, so a change to these labels has to be made there
// too.
API::API(prom::Registry& registry)
    : RequestDuration(registry.AddVec<prom::Histogram>(
          OptionsOf("request_duration_seconds", "Histogram of requests to the Alerting API"),
          {"method", "route", "status_code", "backend"})) {}

NGAlert::NGAlert(prom::Registry& registry)
    : Registerer(registry), Scheduler(registry), State(registry), MultiOrgAlertmanager(registry), API(registry) {}

}  // namespace lumeris::ngalert::metrics
