/*
 * Registers metrics and keeps a pointer to each collector, so that the destructor can unregister
 * them all. A callback gauge may therefore read its owner's fields, provided that they are
 * destroyed after this object.
 */
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/prom/registry.h"

namespace lumeris::alertmanager::cluster {

/// Metrics that are removed from their registry when this object is destroyed.
class Metrics {
 public:
  /// `registry` must outlive it.
  explicit Metrics(prom::Registry& registry) : registry(registry) {}
  // A copy would unregister the same collectors a second time.
  Metrics(const Metrics&) = delete;
  Metrics& operator=(const Metrics&) = delete;
  ~Metrics() {
    for (const prom::Collector* collector : registered) {
      registry.Unregister(*collector);
    }
  }

  template <class Metric>
  prom::Vec<Metric>& AddVec(prom::Options options, std::vector<std::string> labelNames) {
    prom::Vec<Metric>& vec = registry.AddVec<Metric>(std::move(options), std::move(labelNames));
    registered.push_back(&vec);
    return vec;
  }

  template <class Metric>
  Metric& Add(prom::Options options) {
    // A metric without labels is the one series of a vector that has no label names.
    return AddVec<Metric>(std::move(options), {}).With({});
  }

  void AddCallbackGauge(prom::Options options, std::function<double()> read) {
    registered.push_back(&registry.AddCallbackGauge(std::move(options), std::move(read)));
  }

 private:
  prom::Registry& registry;
  std::vector<const prom::Collector*> registered;
};

}  // namespace lumeris::alertmanager::cluster
