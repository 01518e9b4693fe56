#pragma once

#include "alertmanager/types/muter.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::alertmanager::types {
class Marker;
}

namespace lumeris::alertmanager::silence {

class Silences;

/// Mutes what an active silence matches. While no silence has changed since it was last asked about an alert, it only
/// looks at those that it found then.
class Silencer final : public types::Muter {
 public:
  /// All that it is given must outlive it.
  Silencer(Silences& silences, types::Marker& marker, const logging::Logger& logger, tasks::Clock& clock)
      : silences(silences), marker(marker), logger(logger), clock(clock) {}

  bool Mutes(const types::LabelSet& labels) override;

 private:
  Silences& silences;
  types::Marker& marker;
  const logging::Logger& logger;
  tasks::Clock& clock;
};

}  // namespace lumeris::alertmanager::silence
