#pragma once

#include <map>
#include <memory>

#include "pkg/api/response/response.h"
#include "pkg/services/featuremgmt/flag.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::prom {
class Registry;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::featuremgmt {

/// Knows every toggle and whether it is on. Nothing changes once it is made, so any thread may ask.
class FeatureManager final : public FeatureToggles {
 public:
  using FlagsByName = std::map<std::string, FeatureFlag, std::less<>>;
  /// The names that are on, each with true.
  using EnabledSet = std::map<std::string, bool, std::less<>>;

  /// Outside development mode the toggles that require it stay off.
  FeatureManager(FlagsByName flags, bool isDevMode);

  bool IsEnabled(std::string_view name) const override { return enabled.contains(name); }

  const EnabledSet& GetEnabled() const { return enabled; }
  std::vector<FeatureFlag> GetFlags() const;

  /// "stats.features.NAME.count" with 1, for each toggle that is on.
  std::map<std::string, int64_t> GetUsageStats() const;

  /// The administrators' listing: {"enabled": {...}, "info": [...]}.
  response::Response HandleGetSettings(models::ReqContext& context) const;

  /// Adds the gauge feature_toggles_info, with a series for each toggle that could be on.
  void PublishMetrics(prom::Registry& registry) const;

 private:
  bool IsAvailable(const FeatureFlag& flag) const { return isDevMode || !flag.RequiresDevMode; }

  const FlagsByName flags;
  const bool isDevMode;
  EnabledSet enabled;
};

/// The manager of the built-in toggles with what [feature_toggles] and, after it, conf/features.yaml say. From now on
/// `cfg.IsFeatureToggleEnabled` gives its answers.
Result<std::unique_ptr<FeatureManager>> ProvideManagerService(setting::Cfg& cfg, prom::Registry& registry);

}  // namespace lumeris::featuremgmt
