#pragma once

#include <memory>
#include <vector>

#include "alertmanager/types/muter.h"

namespace lumeris::tasks {
class Clock;
}
namespace lumeris::alertmanager::config {
struct InhibitRule;
}
namespace lumeris::alertmanager::provider {
class Alerts;
}
namespace lumeris::alertmanager::types {
class Marker;
}

namespace lumeris::alertmanager::inhibit {

/// Mutes alerts while certain others fire, by the rules of one configuration. Start it before the dispatcher, whose
/// first flushes already ask it.
class Inhibitor final : public types::Muter {
 public:
  /// All that it is given must outlive it, but for the rules.
  Inhibitor(provider::Alerts& alerts, const std::vector<config::InhibitRule>& rules, types::Marker& marker,
            tasks::Clock& clock);
  ~Inhibitor() override;

  /// From now on its answers take in every alert that was stored before the question.
  void Start();

  /// Lets go of the provider. Flushes that still run may go on asking, and get answers from what it had seen.
  void Stop();

  bool Mutes(const types::LabelSet& labels) override;

 private:
  class Core;

  const std::unique_ptr<Core> core;
};

}  // namespace lumeris::alertmanager::inhibit
