#pragma once

#include <map>
#include <memory>

#include "pkg/api/response/response.h"
#include "pkg/services/featuremgmt/catalogue.h"
#include "pkg/services/featuremgmt/flag.h"

namespace lumeris::prom {
class Registry;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::featuremgmt {

/// Knows every toggle and whether it is on. Nothing changes once it is made, so any thread may ask.
class FeatureManager final : public FeatureCatalogue {
 public:
  using FlagsByName = std::map<std::string, FeatureFlag, std::less<>>;

  /// Outside development mode the toggles that require it stay off.
  FeatureManager(FlagsByName flags, bool isDevMode);

  bool IsEnabled(std::string_view name) const override { return enabled.contains(name); }

  const EnabledSet& GetEnabled() const override { return enabled; }
  std::map<std::string, int64_t> GetUsageStats() const override;

  std::vector<FeatureFlag> GetFlags() const;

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
/// `cfg.IsFeatureToggleEnabled` says the same.
Result<std::unique_ptr<FeatureManager>> ProvideManagerService(setting::Cfg& cfg, prom::Registry& registry);

}  // namespace lumeris::featuremgmt
