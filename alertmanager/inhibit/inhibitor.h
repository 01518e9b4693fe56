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

/// Mutes alerts while certain others fire, by the rules of one configuration. `Mutes` considers every alert that was
/// stored before the call. Create it before the dispatcher, and keep it for as long as flushes may ask it.
class Inhibitor final : public types::Muter {
 public:
  /// All that it is given must outlive it, but for the rules.
  Inhibitor(provider::Alerts& alerts, const std::vector<config::InhibitRule>& rules, types::Marker& marker,
            tasks::Clock& clock);
  ~Inhibitor() override;

  bool Mutes(const types::LabelSet& labels) override;

 private:
  class Core;

  const std::unique_ptr<Core> core;
};

}  // namespace lumeris::alertmanager::inhibit
