#pragma once

#include <string_view>

#include "base/prom/registry.h"

namespace lumeris::alertmanager::metrics {

/// Counts the alerts that an alert manager is sent.
struct Alerts {
  /// `version` becomes a label of each. `registry` must outlive it.
  Alerts(std::string_view version, prom::Registry& registry);

  prom::Counter& Firing;
  prom::Counter& Resolved;
  prom::Counter& Invalid;

 private:
  Alerts(prom::CounterVec& received, prom::Counter& invalid);
};

}  // namespace lumeris::alertmanager::metrics
