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

/// Mutes alerts while certain others fire, by the rules of one configuration. Its answers take in every alert that was
/// stored before the question. So it must be there before the dispatcher, and for as long as flushes may ask it.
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
