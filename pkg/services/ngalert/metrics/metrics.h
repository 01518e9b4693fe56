#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/prom/registry.h"
#include "pkg/services/alerting/metrics/ticker.h"

/// The metrics of unified alerting, whose names begin with "zephrin_alerting_".
namespace lumeris::ngalert::metrics {

/// Durations are in seconds.
struct Scheduler {
  explicit Scheduler(prom::Registry& registry);

  prom::Gauge& BehindSeconds;
  prom::CounterVec& EvalTotal;       ///< By organisation.
  prom::CounterVec& EvalFailures;    ///< By organisation.
  prom::HistogramVec& EvalDuration;  ///< By organisation.
  prom::Histogram& SchedulePeriodicDuration;
  prom::Gauge& SchedulableAlertRules;
  prom::Gauge& SchedulableAlertRulesHash;
  prom::Histogram& UpdateSchedulableAlertRulesDuration;
  alerting::metrics::Ticker Ticker;
  prom::CounterVec& EvaluationMissed;  ///< By organisation and the rule's title.
};

struct State {
  explicit State(prom::Registry& registry);

  prom::GaugeVec& GroupRules;  ///< By organisation.
  prom::GaugeVec& AlertState;  ///< By the state's name in lower case.
};

/// A registry for each organisation's alert manager, so that all can have metrics of the same names. Nothing exposes
/// them. Safe to use from any thread.
class OrgRegistries {
 public:
  std::shared_ptr<prom::Registry> GetOrCreateOrgRegistry(int64_t orgID);
  void RemoveOrgRegistry(int64_t orgID);

 private:
  std::mutex mutex;
  std::map<int64_t, std::shared_ptr<prom::Registry>> registries;
};

struct MultiOrgAlertmanager {
  explicit MultiOrgAlertmanager(prom::Registry& registry);

  prom::Registry& Registerer;
  prom::Gauge& ActiveConfigurations;
  prom::Gauge& DiscoveredConfigurations;
  OrgRegistries Registries;
};

struct API {
  explicit API(prom::Registry& registry);

  prom::HistogramVec& RequestDuration;  ///< By method, route, status code and back end, in seconds. See instrument.h.
};

/// All metrics of unified alerting. A registry can have them only once.
struct NGAlert {
  explicit NGAlert(prom::Registry& registry);

  prom::Registry& Registerer;
  metrics::Scheduler Scheduler;
  metrics::State State;
  metrics::MultiOrgAlertmanager MultiOrgAlertmanager;
  metrics::API API;
};

}  // namespace lumeris::ngalert::metrics
