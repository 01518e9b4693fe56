#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::featuremgmt {

/// All toggles at once, for those who report on them. Whoever asks about single ones takes `FeatureToggles`.
class FeatureCatalogue : public FeatureToggles {
 public:
  /// The names that are on, each with true.
  using EnabledSet = std::map<std::string, bool, std::less<>>;

  virtual const EnabledSet& GetEnabled() const = 0;

  /// "stats.features.NAME.count" with 1, for each toggle that is on.
  virtual std::map<std::string, int64_t> GetUsageStats() const = 0;
};

}  // namespace lumeris::featuremgmt
