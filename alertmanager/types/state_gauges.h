#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "base/prom/metrics.h"

namespace lumeris::prom {
class CallbackGauge;
class Registry;
}  // namespace lumeris::prom

namespace lumeris::alertmanager::types {

/// Gauges that differ in their label "state", and that ask for their values when they are gathered. They go when this
/// object does.
class StateGauges {
 public:
  struct Gauge {
    std::string_view State;
    std::function<double()> Read;
  };

  /// `registry` must outlive them.
  StateGauges(prom::Registry& registry, const prom::Options& options, std::vector<Gauge> gauges);
  StateGauges(const StateGauges&) = delete;
  StateGauges& operator=(const StateGauges&) = delete;
  ~StateGauges();

 private:
  prom::Registry& registry;
  std::vector<const prom::CallbackGauge*> registered;
};

}  // namespace lumeris::alertmanager::types
